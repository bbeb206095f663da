// The one door through which the engine reports what happens. A call feeds the statistics, the
// usage log and the export; which of them, and how, stands in the steps of each function. A failure
// reaches the caller, who contains it where the reported work must not fail. Requests to models are
// reported through `modelRequestLoggers.ts`.

import { createDebugLogger } from '../log/debugLogger.ts';
import type * as arena from './events/arenaEvents.ts';
import type * as conversation from './events/conversationEvents.ts';
import { onlyGiven } from './events/defineEvent.ts';
import * as names from './events/eventNames.ts';
import type * as ui from './events/interfaceEvents.ts';
import type * as memory from './events/memoryEvents.ts';
import type { StartSessionEvent } from './events/startSessionEvent.ts';
import type * as tools from './events/toolEvents.ts';
import { makeLogFunction, onlyFilled } from './logFunction.ts';
import { reportSafely } from './reportSafely.ts';
import { getTelemetryExport } from './sdk/telemetrySdk.ts';
import type { TelemetryConfig } from './telemetryConfig.ts';
import { reportUiEvent } from './uiEvents.ts';
import { TarnLogger } from './usageLogger/tarnLogger.ts';

// The conversation

export const logUserPrompt = makeLogFunction<conversation.UserPromptEvent>({
  // Runs before the export and doesn't depend on one being installed, like every `usage` step
  // here.
  usage: (logger, event) => logger.logNewPromptEvent(event),
  name: names.EVENT_USER_PROMPT,
  // The fields are picked by hand, so a new field of the event is not exported until it is added
  // here. With an empty `auth_type` and no model, both are left out. The length stands outside
  // `onlyFilled`, which would drop a 0. A prompt that may not be logged is set to undefined, and
  // `makeLogFunction` then takes it out through `onlyGiven`.
  attributes: (event, config) => ({
    prompt_length: event.prompt_length,
    prompt_id: event.prompt_id,
    ...onlyFilled({ auth_type: event.auth_type, model: event.model }),
    prompt: shouldLogUserPrompts(config) ? event.prompt : undefined,
  }),
  time: 'call',
  // The body is exported whatever the prompt setting says, so it may give the length but never the
  // text.
  body: event => `User prompt. Length: ${event.prompt_length}.`,
});

export const logUserRetry = makeLogFunction<conversation.UserRetryEvent>({
  usage: (logger, event) => logger.logRetryEvent(event),
  name: names.EVENT_USER_RETRY,
  attributes: event => ({ prompt_id: event.prompt_id }),
  time: 'call',
  body: () => 'User retry.',
});

/**
 * Without an `attributes` step the whole record is exported, so each field added to the event goes
 * out too.
 */
export const logChatCompression = makeLogFunction<conversation.ChatCompressionEvent>({
  usage: (logger, event) => logger.logChatCompressionEvent(event),
  name: names.EVENT_CHAT_COMPRESSION,
  time: 'record',
  // From 1000 tokens before and 400 after, the body says 600 saved. Should the history have grown,
  // the figure is negative.
  body: event => `Chat compression (Saved ${event.tokens_before - event.tokens_after} tokens)`,
  metrics: (sdk, config, { tokens_before, tokens_after }) =>
    sdk.recordChatCompressionMetrics(config, { tokens_before, tokens_after }),
});

/**
 * The given name replaces the record's own 'event.name' in the export. A separate `event_name`
 * field of the record stays beside it unchanged.
 */
export const logConversationFinishedEvent = makeLogFunction<conversation.ConversationFinishedEvent>(
  {
    usage: (logger, event) => logger.logConversationFinishedEvent(event),
    name: names.EVENT_CONVERSATION_FINISHED,
    time: 'record',
    body: () => 'Conversation finished.',
  },
);

/**
 * There is no `usage` or `ui` step, so this event is only exported, and nothing happens while no
 * export is installed.
 */
export const logPromptSuggestion = makeLogFunction<conversation.PromptSuggestionEvent>({
  name: names.EVENT_PROMPT_SUGGESTION,
  time: 'record',
  body: event => `Prompt suggestion: ${event.outcome}.`,
});

export const logSpeculation = makeLogFunction<conversation.SpeculationEvent>({
  name: names.EVENT_SPECULATION,
  // Only an empty or missing `boundary_type` is left out. The other fields bypass `onlyFilled`,
  // which would also remove a 0 or a false that means something.
  attributes: ({ boundary_type, ...fields }) => ({ ...fields, ...onlyFilled({ boundary_type }) }),
  time: 'record',
  body: event => `Speculation: ${event.outcome}.`,
});

// Tools, subagents and workflows

export function logToolCall(config: TelemetryConfig, record: tools.ToolCallEvent): void {
  // Normalising comes before all steps, so that statistics, usage log, export and metrics agree on
  // name, status and error.
  reportToolCall(config, normalizeToolCallEvent(record));
}

/**
 * Arguments and error are always kept from the statistics, and from the export unless prompt
 * logging is on. A new field of the record that can hold conversation text has to be taken out in
 * both places, as the rest is passed on by spreading.
 */
const reportToolCall = makeLogFunction<ReturnType<typeof normalizeToolCallEvent>>({
  // The transcript has arguments and result already.
  ui: (config, { function_args: _arguments, error: _error, ...fields }) =>
    reportUiEvent(config, names.EVENT_TOOL_CALL, fields),
  usage: (logger, event) => logger.logToolCallEvent(event),
  name: names.EVENT_TOOL_CALL,
  // The error of a command is what it has put out.
  attributes: ({ function_args, error, ...fields }, config) => ({
    ...fields,
    ...(shouldLogUserPrompts(config) && { function_args, error }),
  }),
  time: 'record',
  // Name and outcome only: the body doesn't depend on the prompt setting, so the error must not
  // appear in it.
  body: event => `Tool call: ${event.function_name}. Success: ${event.success}.`,
  // The duration is the measured value; the other three describe it. Arguments and error stay out
  // here in any case.
  metrics: (sdk, config, { duration_ms, function_name, success, status }) =>
    sdk.recordToolCallMetrics(config, duration_ms, { function_name, success, status }),
});

/** Gives a new record in which nothing contradicts the status and nothing is left open. */
export function normalizeToolCallEvent(record: tools.ToolCallEvent) {
  // Both error fields are taken out first and put back only for the status 'error'. A cancelled
  // call with the error 'no' thus loses it, and a failed one with the type ' ' gets 'unknown'.
  // `success` is derived from the status and overrides what the record says. A name is trimmed
  // only to test it: ' grep ' stays as it is, ' ' becomes 'unknown_tool'. The spread makes a plain
  // copy, so the caller's record is not changed.
  const { error, error_type, ...fields } = record;
  return {
    ...fields,
    function_name: record.function_name?.trim() ? record.function_name : 'unknown_tool',
    success: record.status === 'success',
    execution_status: record.execution_status ?? 'unknown',
    ...(record.status === 'error' && { error, error_type: error_type?.trim() || 'unknown' }),
  };
}

export const logToolOutputTruncated = makeLogFunction<tools.ToolOutputTruncatedEvent>({
  usage: (logger, event) => logger.logToolOutputTruncatedEvent(event),
  name: names.EVENT_TOOL_OUTPUT_TRUNCATED,
  time: 'call',
  body: event => `Tool output truncated for ${event.tool_name}.`,
});

export const logFileOperation = makeLogFunction<tools.FileOperationEvent>({
  usage: (logger, event) => logger.logFileOperationEvent(event),
  name: names.EVENT_FILE_OPERATION,
  // Tool and operation are exported even when empty, but the details only when filled. A file
  // created with 0 lines has no `lines` attribute, though its body says "Lines: 0."
  attributes: ({ tool_name, operation, ...event }) => ({
    tool_name,
    operation,
    ...onlyFilled({
      lines: event.lines,
      mimetype: event.mimetype,
      extension: event.extension,
      programming_language: event.programming_language,
    }),
  }),
  time: 'call',
  // `??` replaces only a missing count, so that 0 is still printed as 0.
  body: event => `File operation: ${event.operation}. Lines: ${event.lines ?? 'unknown'}.`,
  // The metric gets the fields as they are, a count of 0 included, and not the filtered ones of
  // the export.
  metrics: (sdk, config, { operation, lines, mimetype, extension, programming_language }) =>
    sdk.recordFileOperationMetric(config, {
      operation,
      lines,
      mimetype,
      extension,
      programming_language,
    }),
});

export const logRipgrepFallback = makeLogFunction<tools.RipgrepFallbackEvent>({
  usage: (logger, event) => logger.logRipgrepFallbackEvent(event),
  name: names.EVENT_RIPGREP_FALLBACK,
  time: 'call',
  // The text is the same for every event; what the record holds is found in the attributes.
  body: () => 'Switching to grep as fallback.',
});

export const logRipgrepRuntimeRecovery = makeLogFunction<tools.RipgrepRuntimeRecoveryEvent>({
  usage: (logger, event) => logger.logRipgrepRuntimeRecoveryEvent(event),
  name: names.EVENT_RIPGREP_RUNTIME_RECOVERY,
  time: 'call',
  body: event => `Ripgrep runtime recovery: ${event.failure_kind}.`,
});

/**
 * No name is given, so the record's own is exported, 'loop_detected', without the prefix that
 * named events such as 'tarn-code.user_prompt' have.
 */
export const logLoopDetected = makeLogFunction<
  tools.LoopDetectedEvent,
  [options?: { recordToTarnLogger?: boolean }]
>({
  usage: (logger, event, options) => {
    // Only an explicit false keeps the event out of the usage log; missing options or an undefined
    // flag let it through. The export takes place either way.
    if (options?.recordToTarnLogger !== false) logger.logLoopDetectedEvent(event);
  },
  time: 'record',
  body: event => `Loop detected. Type: ${event.loop_type}.`,
});

/** The guard decides without a session at hand, and nothing here may stop it. */
export function logRepeatedToolFailureGuard(event: tools.RepeatedToolFailureGuardEvent): void {
  // `makeLogFunction` needs a session's config, so this function goes to the export directly.
  // Hence no common attributes are added, and neither the statistics nor the usage log hear of the
  // event.
  const sdk = getTelemetryExport();
  if (!sdk) return;
  // Record and metrics are wrapped separately. In a single wrapper, an `emit` that throws would
  // also cost the metrics.
  reportSafely(() =>
    sdk.emit(`Repeated tool failure guard decision: ${event.decision}.`, {
      ...event,
      'event.name': names.EVENT_REPEATED_TOOL_FAILURE_GUARD,
    }),
  );
  // The labels are listed one by one, so a new field of the event reaches the record by itself but
  // the metrics only when added here. `execution_error_type` is in the record alone. `onlyGiven`
  // removes those that don't apply, such as a missing `reset_reason`.
  reportSafely(() =>
    sdk.recordRepeatedToolFailureGuardMetrics(
      onlyGiven({
        route: event.route,
        mode: event.mode,
        phase_before: event.phase_before,
        phase_after: event.phase_after,
        decision: event.decision,
        failure_count_bucket: event.failure_count_bucket,
        batch_count_bucket: event.batch_count_bucket,
        reset_reason: event.reset_reason,
        terminal_status: event.terminal_status,
        execution_status: event.execution_status,
        tool_type: event.tool_type,
      }),
    ),
  );
}

export const logSubagentExecution = makeLogFunction<tools.SubagentExecutionEvent>({
  usage: (logger, event) => logger.logSubagentExecutionEvent(event),
  name: names.EVENT_SUBAGENT_EXECUTION,
  time: 'call',
  body: event => `Subagent execution: ${event.subagent_name}.`,
  // The arguments are positional: status and reason of termination would be easy to swap unnoticed
  // if both are plain strings.
  metrics: (sdk, config, { subagent_name, status, terminate_reason }) =>
    sdk.recordSubagentExecutionMetrics(config, subagent_name, status, terminate_reason),
});

export const logWorkflowKeyword = makeLogFunction<tools.WorkflowKeywordEvent>({
  name: names.EVENT_WORKFLOW_KEYWORD,
  time: 'record',
  body: () => 'Workflow keyword trigger fired.',
});

/**
 * Exported only, like the keyword event above: there is no step for the usage log, the statistics
 * or the metrics.
 */
export const logWorkflowRun = makeLogFunction<tools.WorkflowRunEvent>({
  name: names.EVENT_WORKFLOW_RUN,
  time: 'record',
  body: event => `Workflow run ${event.status}.`,
});

// What the user does and sets up

/** The session doesn't wait for it: the usage log first sends what belongs to the session before. */
export function logStartSession(config: TelemetryConfig, event: StartSessionEvent): void {
  // Without a logger the whole chain is skipped, `catch` included. With one, the promise is not
  // awaited, so a rejection has to be caught here or it would go unhandled. Nothing is exported
  // for this event.
  TarnLogger.getInstance(config)
    ?.logStartSessionEvent(event)
    .catch(error => debugLogger.warn('Could not report the start of the session:', error));
}

export const logSlashCommand = makeLogFunction<ui.SlashCommandEvent>({
  usage: (logger, event) => logger.logSlashCommandEvent(event),
  name: names.EVENT_SLASH_COMMAND,
  time: 'record',
  body: event => `Slash command: ${event.command}.`,
});

export const logModelSlashCommand = makeLogFunction<ui.ModelSlashCommandEvent>({
  usage: (logger, event) => logger.logModelSlashCommandEvent(event),
  name: names.EVENT_MODEL_SLASH_COMMAND,
  time: 'record',
  body: event => `Model slash command. Model: ${event.model_name}`,
  // The metric gets the whole event instead of selected fields, so what becomes a label is decided
  // in the export.
  metrics: (sdk, config, event) => sdk.recordModelSlashCommand(config, event),
});

export const logIdeConnection = makeLogFunction<ui.IdeConnectionEvent>({
  usage: (logger, event) => logger.logIdeConnectionEvent(event),
  name: names.EVENT_IDE_CONNECTION,
  time: 'record',
  body: event => `Ide connection. Type: ${event.connection_type}.`,
});

/**
 * Exported under the record's own name, as no other is given.
 */
export const logKittySequenceOverflow = makeLogFunction<ui.KittySequenceOverflowEvent>({
  usage: (logger, event) => logger.logKittySequenceOverflowEvent(event),
  time: 'record',
  body: event => `Kitty sequence buffer overflow: ${event.sequence_length} bytes`,
});

/**
 * The extension events are stamped with the time of the call, so they should be reported right
 * when the change has been made.
 */
export const logExtensionInstallEvent = makeLogFunction<ui.ExtensionInstallEvent>({
  usage: (logger, event) => logger.logExtensionInstallEvent(event),
  name: names.EVENT_EXTENSION_INSTALL,
  time: 'call',
  body: event => `Installed extension ${event.extension_name}`,
});

export const logExtensionUninstall = makeLogFunction<ui.ExtensionUninstallEvent>({
  usage: (logger, event) => logger.logExtensionUninstallEvent(event),
  name: names.EVENT_EXTENSION_UNINSTALL,
  time: 'call',
  body: event => `Uninstalled extension ${event.extension_name}`,
});

export const logExtensionUpdateEvent = makeLogFunction<ui.ExtensionUpdateEvent>({
  usage: (logger, event) => logger.logExtensionUpdateEvent(event),
  name: names.EVENT_EXTENSION_UPDATE,
  time: 'call',
  // Both versions are put into the text, the one replaced first.
  body: ({ extension_name, extension_previous_version, extension_version }) =>
    `Updated extension ${extension_name} from ${extension_previous_version} to ${extension_version}`,
});

export const logExtensionEnable = makeLogFunction<ui.ExtensionEnableEvent>({
  usage: (logger, event) => logger.logExtensionEnableEvent(event),
  name: names.EVENT_EXTENSION_ENABLE,
  time: 'call',
  body: event => `Enabled extension ${event.extension_name}`,
});

export const logExtensionDisable = makeLogFunction<ui.ExtensionDisableEvent>({
  usage: (logger, event) => logger.logExtensionDisableEvent(event),
  name: names.EVENT_EXTENSION_DISABLE,
  time: 'call',
  body: event => `Disabled extension ${event.extension_name}`,
});

export const logAuth = makeLogFunction<ui.AuthEvent>({
  usage: (logger, event) => logger.logAuthEvent(event),
  name: names.EVENT_AUTH,
  // Providers quote the key that they refuse.
  attributes: ({ error_message, ...fields }, config) => ({
    ...fields,
    ...(shouldLogUserPrompts(config) &&
      onlyFilled({ error_message, 'error.message': error_message })),
  }),
  time: 'call',
  // The provider's message is left out, because the body is exported even when prompt logging is
  // off. Where logging is on, the attributes carry the message under two names.
  body: event => `Auth event: ${event.action_type} ${event.status} for ${event.auth_type}`,
});

export const logHookCall = makeLogFunction<ui.HookCallEvent>({
  usage: (logger, event) => logger.logHookCallEvent(event),
  name: names.EVENT_HOOK_CALL,
  time: 'record',
  body: event => `Hook call: ${event.hook_event_name}. Success: ${event.success}.`,
});

export const logSkillLaunch = makeLogFunction<ui.SkillLaunchEvent>({
  usage: (logger, event) => logger.logSkillLaunchEvent(event),
  name: names.EVENT_SKILL_LAUNCH,
  time: 'call',
  body: event => `Skill launch: ${event.skill_name}. Success: ${event.success}.`,
});

// Arenas

export const logArenaSessionStarted = makeLogFunction<arena.ArenaSessionStartedEvent>({
  usage: (logger, event) => logger.logArenaSessionStartedEvent(event),
  name: names.EVENT_ARENA_SESSION_STARTED,
  // The list is exported as one JSON text: two models m1 and m2 become '["m1","m2"]'. It overrides
  // the list that the spread has put in, so it has to come after it.
  attributes: event => ({ ...event, model_ids: JSON.stringify(event.model_ids) }),
  time: 'call',
  // Counts the entries of the event's own list, which the `attributes` step leaves as it was.
  body: event => `Arena session started. Agents: ${event.model_ids.length}.`,
  metrics: (sdk, config) => sdk.recordArenaSessionStartedMetrics(config),
});

export const logArenaAgentCompleted = makeLogFunction<arena.ArenaAgentCompletedEvent>({
  usage: (logger, event) => logger.logArenaAgentCompletedEvent(event),
  name: names.EVENT_ARENA_AGENT_COMPLETED,
  time: 'call',
  body: ({ agent_model_id, status, duration_ms, total_tokens }) =>
    `Arena agent ${agent_model_id} ${status}. Duration: ${duration_ms}ms. Tokens: ${total_tokens}.`,
  // Input tokens go before output tokens. Both are passed by position, so a swap would not show
  // except in wrong figures.
  metrics: (sdk, config, event) =>
    sdk.recordArenaAgentCompletedMetrics(
      config,
      event.agent_model_id,
      event.status,
      event.duration_ms,
      event.input_tokens,
      event.output_tokens,
    ),
});

export const logArenaSessionEnded = makeLogFunction<arena.ArenaSessionEndedEvent>({
  usage: (logger, event) => logger.logArenaSessionEndedEvent(event),
  name: names.EVENT_ARENA_SESSION_ENDED,
  time: 'call',
  // A session without a winner gives "Arena session ended: cancelled."; with the winner m1, "
  // Winner: m1." follows.
  body: ({ status, winner_model_id }) =>
    `Arena session ended: ${status}.${winner_model_id ? ` Winner: ${winner_model_id}.` : ''}`,
  // A missing winner is passed on as undefined here, whereas the body leaves it out.
  metrics: (sdk, config, { status, display_backend, duration_ms, winner_model_id }) =>
    sdk.recordArenaSessionEndedMetrics(
      config,
      status,
      display_backend,
      duration_ms,
      winner_model_id,
    ),
});

// Memory

export const logMemoryExtract = makeLogFunction<memory.MemoryExtractEvent>({
  name: names.EVENT_MEMORY_EXTRACT,
  // Only an empty `skipped_reason` is dropped. Empty topics remain in the export as '', which
  // tells that nothing was touched.
  attributes: ({ skipped_reason, ...fields }) => ({ ...fields, ...onlyFilled({ skipped_reason }) }),
  time: 'record',
  // `||` is needed for the topics, since `??` would let '' through and the text would end in
  // "Topics: .".
  body: ({ status, patches_count, touched_topics }) =>
    `Memory extract: ${status}. Patches: ${patches_count}. Topics: ${touched_topics || 'none'}.`,
  metrics: (sdk, config, { duration_ms, trigger, status, patches_count }) =>
    sdk.recordMemoryExtractMetrics(config, duration_ms, { trigger, status, patches_count }),
});

export const logMemoryDream = makeLogFunction<memory.MemoryDreamEvent>({
  name: names.EVENT_MEMORY_DREAM,
  time: 'record',
  body: ({ status, deduped_entries, touched_topics }) =>
    `Memory dream: ${status}. Deduped: ${deduped_entries}. Topics: ${touched_topics || 'none'}.`,
  // The duration is the measured value. The topics are left to the record, which keeps free text
  // out of the labels.
  metrics: (sdk, config, { duration_ms, trigger, status, deduped_entries }) =>
    sdk.recordMemoryDreamMetrics(config, duration_ms, { trigger, status, deduped_entries }),
});

export const logMemoryRecall = makeLogFunction<memory.MemoryRecallEvent>({
  name: names.EVENT_MEMORY_RECALL,
  time: 'record',
  // With 3 documents chosen out of 20, the body reads "Selected 3/20 docs."
  body: ({ strategy, docs_selected, docs_scanned }) =>
    `Memory recall: strategy=${strategy}. Selected ${docs_selected}/${docs_scanned} docs.`,
  // The number of scanned documents is found only in the record, not in the metric.
  metrics: (sdk, config, { duration_ms, strategy, docs_selected }) =>
    sdk.recordMemoryRecallMetrics(config, duration_ms, { strategy, docs_selected }),
});

export const logMemoryRecallDelivery = makeLogFunction<memory.MemoryRecallDeliveryEvent>({
  name: names.EVENT_MEMORY_RECALL_DELIVERY,
  // A delivery that was not discarded has no `discard_reason` attribute at all, rather than an
  // empty one.
  attributes: ({ discard_reason, ...fields }) => ({ ...fields, ...onlyFilled({ discard_reason }) }),
  time: 'record',
  body: ({ phase, delivery_point, docs_selected }) =>
    `Memory recall delivery: phase=${phase}. delivery_point=${delivery_point}. Selected ${docs_selected} doc(s).`,
  // The reason is filtered again, because this step gets the event itself and not the attributes
  // made above. The latency is the measured value.
  metrics: (sdk, config, { latency_ms, phase, delivery_point, discard_reason, strategy }) =>
    sdk.recordMemoryRecallDeliveryMetrics(config, latency_ms, {
      phase,
      delivery_point,
      ...onlyFilled({ discard_reason }),
      strategy,
    }),
});

/**
 * Stands below the functions that use it, which works because they read it only when called, after
 * the module has loaded.
 */
const debugLogger = createDebugLogger('TELEMETRY');

/**
 * Asked anew for each event, so a changed setting applies from the next one on. It governs what is
 * exported; the usage log gets its events without this check.
 */
function shouldLogUserPrompts(config: TelemetryConfig): boolean {
  return config.getTelemetryLogPromptsEnabled();
}
