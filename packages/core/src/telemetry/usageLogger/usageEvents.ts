// What the usage service is told about each event. Everything leaves the machine, so a field is
// named here or not sent.
import type {
  ArenaAgentCompletedEvent,
  ArenaSessionEndedEvent,
  ArenaSessionStartedEvent,
} from '../events/arenaEvents.ts';
import type * as conversation from '../events/conversationEvents.ts';
import type * as ui from '../events/interfaceEvents.ts';
import type { StartSessionEvent } from '../events/startSessionEvent.ts';
import type * as tools from '../events/toolEvents.ts';
import { sanitizeHookName } from './hookNames.ts';

/**
 * Values are flat: a list or nested object must first become JSON text, as model_ids does. A value
 * of undefined is allowed, because JSON.stringify leaves such a key out of the request body.
 */
type Properties = Record<string, string | number | boolean | undefined>;

/**
 * What an event of whichever kind may carry. Most values go into properties; groups of numbers and
 * longer structures go into snapshots, already turned into text.
 */
interface UsageFields {
  properties?: Properties;
  /** JSON text. */
  snapshots?: string;
}

/**
 * The outcome of a request. Code, duration and success are required, so that creator can't be
 * called without them.
 */
interface ResourceFields extends UsageFields {
  /**
   * Text, so that a request without a status can be told as an empty string: 429 becomes "429",
   * and undefined becomes "".
   */
  status_code: string;
  duration: number;
  /**
   * A number and not a boolean. The events that report success among their properties convert it
   * to 1 or 0 in the same way.
   */
  success: 1 | 0;
  message?: string;
  trace_id?: string;
}

/**
 * The subtype is required here, though it is optional in UsageEvent, where the other kinds have
 * none.
 */
interface ExceptionFields extends UsageFields {
  subtype: string;
  message?: string;
}

/**
 * One flat shape for the four kinds. The resource fields become optional, since only that kind
 * fills them. The keys of UsageFields are left out of the Partial part because they are inherited
 * directly.
 */
export interface UsageEvent extends UsageFields, Partial<Omit<ResourceFields, keyof UsageFields>> {
  kind: 'view' | 'action' | 'resource' | 'exception';
  type: string;
  name: string;
  /** Milliseconds since the epoch: events wait before they are sent. */
  timestamp: number;
  /**
   * Set by the exception creator, which repeats the event's name in it for the events below.
   */
  subtype?: string;
}

/**
 * The type argument decides which fields a caller must give for each kind. These calls may stand
 * above creatorOf because function declarations are hoisted.
 */
export const createViewEvent = creatorOf<UsageFields>('view');
export const createActionEvent = creatorOf<UsageFields>('action');
export const createResourceEvent = creatorOf<ResourceFields>('resource');
export const createExceptionEvent = creatorOf<ExceptionFields>('exception');

/**
 * Binds the kind and returns the function that builds the event. The time is taken here, when the
 * event is reported, so a later flush or a retry doesn't change it. The fields are spread last and
 * would win over a key of the same name, so a Fields type must not declare kind, type, name or
 * timestamp.
 */
function creatorOf<Fields extends UsageFields>(kind: UsageEvent['kind']) {
  return (type: string, name: string, fields: Fields): UsageEvent => ({
    kind,
    type,
    name,
    timestamp: Date.now(),
    ...fields,
  });
}

/** The logger's method for each event, and what it makes of the event. */
export const USAGE_EVENTS = {
  // Reports the length of the prompt and not its text. An empty model name becomes undefined, and
  // so disappears from the body instead of being sent as "". The key of each entry in this table
  // becomes a method of the logger, so renaming one renames the method that callers use.
  logNewPromptEvent: (event: conversation.UserPromptEvent) =>
    createActionEvent('user', 'new_prompt', {
      properties: {
        ...pick(event, 'prompt_id', 'prompt_length'),
        model: event.model || undefined,
      },
    }),
  logRetryEvent: (event: conversation.UserRetryEvent) =>
    createActionEvent('user', 'retry', { properties: pick(event, 'prompt_id') }),
  // Written out by hand because pick keeps the names of the source, and this event has camelCase
  // names while the service gets snake_case.
  logConversationFinishedEvent: (event: conversation.ConversationFinishedEvent) =>
    createActionEvent('conversation', 'conversation_finished', {
      properties: { approval_mode: event.approvalMode, turn_count: event.turnCount },
    }),
  // Sizes and flags only. The summary that the compression yields is not among the fields.
  logChatCompressionEvent: (event: conversation.ChatCompressionEvent) =>
    createActionEvent('conversation', 'chat_compression', {
      properties: pick(
        event,
        'tokens_before',
        'tokens_after',
        'compression_input_token_count',
        'compression_output_token_count',
        'cache_sharing_attempted',
        'cache_sharing_used',
      ),
    }),
  // Success is fixed at 1, because failed requests come through logApiErrorEvent with 0. The token
  // counts travel as JSON text: with 1200 input tokens, 80 output tokens and the others undefined,
  // the snapshot is {"input_token_count":1200,"output_token_count":80}.
  logApiResponseEvent: (event: conversation.ApiResponseEvent) =>
    createResourceEvent('api', 'api_response', {
      status_code: String(event.status_code ?? ''),
      duration: event.duration_ms,
      success: 1,
      trace_id: event.response_id,
      properties: pick(event, 'auth_type', 'model', 'prompt_id', 'subagent_name'),
      snapshots: JSON.stringify(
        pick(
          event,
          'input_token_count',
          'output_token_count',
          'cached_content_token_count',
          'thoughts_token_count',
        ),
      ),
    }),
  // The queue passes the prompt setting as second argument to each function of this table; those
  // that send no text bound to it simply don't declare the parameter. A new event that carries
  // text from a conversation or a command has to take it and check it.
  logApiErrorEvent: (event: conversation.ApiErrorEvent, mayLogPrompts: boolean) => {
    // Decided once, as the text is used twice below. It is undefined and not "" without
    // permission, so both keys vanish from the body, while error_type and the status still tell
    // what kind of failure it was.
    const error_message = mayLogPrompts ? event.error_message : undefined;
    return createResourceEvent('api', 'api_error', {
      status_code: String(event.status_code ?? ''),
      duration: event.duration_ms,
      success: 0,
      message: error_message,
      trace_id: event.response_id,
      properties: {
        ...pick(event, 'auth_type', 'model', 'prompt_id', 'subagent_name', 'error_type'),
        error_message,
      },
    });
  },
  // An action and not a resource: a cancelled request has no status or success to report.
  logApiCancelEvent: (event: conversation.ApiCancelEvent) =>
    createActionEvent('api', 'api_cancel', {
      properties: pick(event, 'model', 'prompt_id', 'auth_type', 'loop_wakeups_cancelled'),
    }),
  // Missing values are filled in here, where pick would let them vanish. A retry without a status
  // or an error type is sent with status_code "" and error_type "unknown".
  logApiRetryEvent: (event: conversation.ApiRetryEvent) =>
    createActionEvent('misc', 'api_retry', {
      properties: {
        ...pick(event, 'model', 'attempt_number', 'retry_delay_ms'),
        prompt_id: event.prompt_id ?? '',
        error_type: event.error_type ?? 'unknown',
        status_code: String(event.status_code ?? ''),
        subagent_name: event.subagent_name ?? '',
      },
    }),
  logContentRetryEvent: (event: conversation.ContentRetryEvent) =>
    createActionEvent('misc', 'content_retry', {
      properties: pick(event, 'error_type', 'attempt_number', 'retry_delay_ms'),
    }),
  // The message is built from the count alone, for example "Content retry failed after 3
  // attempts", so it holds no text of the conversation and needs no permission. The final error
  // type is sent under the same key as in logContentRetryEvent, which lets the two be compared.
  logContentRetryFailureEvent: (event: conversation.ContentRetryFailureEvent) =>
    createExceptionEvent('error', 'content_retry_failure', {
      subtype: 'content_retry_failure',
      message: `Content retry failed after ${event.total_attempts} attempts`,
      properties: {
        error_type: event.final_error_type,
        ...pick(event, 'total_attempts', 'total_duration_ms'),
      },
    }),
  // Tells which tag was found and how many tool calls there were, without the text around it.
  // Missing ids are sent as "".
  logProtocolTagSanitizedEvent: (event: conversation.ProtocolTagSanitizedEvent) =>
    createActionEvent('misc', 'protocol_tag_sanitized', {
      properties: {
        ...pick(event, 'model', 'tag_name', 'tool_call_count'),
        prompt_id: event.prompt_id ?? '',
        response_id: event.response_id ?? '',
      },
    }),
  // Only the model is named. The malformed text itself could hold parts of the answer, and is not
  // sent.
  logMalformedJsonResponseEvent: (event: conversation.MalformedJsonResponseEvent) =>
    createExceptionEvent('error', 'malformed_json_response', {
      subtype: 'malformed_json_response',
      properties: pick(event, 'model'),
    }),

  // The tool is part of the event's name, as in tool_call#read_file, and is repeated as tool_name.
  // The arguments of the call are not sent. The error text is left out both without permission and
  // when it is empty, since false and "" each fall through to undefined.
  logToolCallEvent: (event: tools.ToolCallEvent, mayLogPrompts: boolean) =>
    createActionEvent('tool', `tool_call#${event.function_name}`, {
      properties: {
        ...pick(event, 'call_id', 'prompt_id', 'response_id', 'status', 'execution_status'),
        ...pick(event, 'tool_type', 'duration_ms', 'error_type'),
        tool_name: event.function_name,
        permission: event.decision,
        success: event.success ? 1 : 0,
        // The error of a command is what it has put out.
        error_message: (mayLogPrompts && event.error) || undefined,
      },
    }),
  // The snapshot holds the lengths before and after the cut and the limits, not the output.
  logToolOutputTruncatedEvent: (event: tools.ToolOutputTruncatedEvent) =>
    createActionEvent('tool', 'tool_output_truncated', {
      properties: pick(event, 'tool_name'),
      snapshots: JSON.stringify(
        pick(event, 'original_content_length', 'truncated_content_length', 'threshold', 'lines'),
      ),
    }),
  // Describes the file by type, extension and language; its path is not a field. The two picks
  // merge into one flat object, and the split between them has no meaning.
  logFileOperationEvent: (event: tools.FileOperationEvent) =>
    createActionEvent('tool', `file_operation#${event.tool_name}`, {
      properties: {
        ...pick(event, 'tool_name', 'operation', 'lines'),
        ...pick(event, 'mimetype', 'extension', 'programming_language'),
      },
    }),
  // Without a summary the snapshot is "{}" and not absent, since JSON.stringify drops the
  // undefined key but keeps the object around it.
  logSubagentExecutionEvent: (event: tools.SubagentExecutionEvent) =>
    createActionEvent('tool', 'subagent_execution', {
      properties: {
        ...pick(event, 'subagent_name', 'status', 'terminate_reason'),
        loop_type: event.loop_type || undefined,
      },
      snapshots: JSON.stringify({ execution_summary: event.execution_summary || undefined }),
    }),
  logLoopDetectedEvent: (event: tools.LoopDetectedEvent) =>
    createActionEvent('misc', 'loop_detected', {
      properties: pick(event, 'loop_type', 'prompt_id'),
    }),
  // Here pick reads from the global process object, to tell on which platform and architecture the
  // fallback happened.
  logRipgrepFallbackEvent: (event: tools.RipgrepFallbackEvent) =>
    createActionEvent('misc', 'ripgrep_fallback', {
      properties: {
        ...pick(process, 'platform', 'arch'),
        ...pick(event, 'use_ripgrep', 'use_builtin_ripgrep'),
        error_message: event.error,
      },
    }),
  logRipgrepRuntimeRecoveryEvent: (event: tools.RipgrepRuntimeRecoveryEvent) =>
    createActionEvent('misc', 'ripgrep_runtime_recovery', {
      properties: {
        ...pick(process, 'platform', 'arch'),
        ...pick(event, 'selection_mode', 'retry_triggered', 'retry_succeeded', 'failure_kind'),
      },
    }),

  logSlashCommandEvent: (event: ui.SlashCommandEvent) =>
    createActionEvent('user', 'slash_command', { properties: pick(event, 'command') }),
  logModelSlashCommandEvent: (event: ui.ModelSlashCommandEvent) =>
    createActionEvent('user', 'model_slash_command', { properties: pick(event, 'model_name') }),
  logIdeConnectionEvent: (event: ui.IdeConnectionEvent) =>
    createActionEvent('misc', 'ide_connection', { properties: pick(event, 'connection_type') }),
  // The type is "overflow", while the other exceptions in this table have "error". The length is a
  // property; the sequence, already shortened in the event, goes into the snapshot.
  logKittySequenceOverflowEvent: (event: ui.KittySequenceOverflowEvent) =>
    createExceptionEvent('overflow', 'kitty_sequence_overflow', {
      subtype: 'kitty_sequence_overflow',
      properties: pick(event, 'sequence_length'),
      snapshots: JSON.stringify(pick(event, 'truncated_sequence')),
    }),
  logExtensionInstallEvent: (event: ui.ExtensionInstallEvent) =>
    createActionEvent('extension', 'extension_install', {
      properties: pick(event, 'extension_name', 'extension_version', 'extension_source', 'status'),
    }),
  logExtensionUninstallEvent: (event: ui.ExtensionUninstallEvent) =>
    createActionEvent('extension', 'extension_uninstall', {
      properties: pick(event, 'extension_name', 'status'),
    }),
  logExtensionUpdateEvent: (event: ui.ExtensionUpdateEvent) =>
    createActionEvent('extension', 'extension_update', {
      properties: {
        ...pick(event, 'extension_name', 'status', 'extension_id', 'extension_source'),
        ...pick(event, 'extension_previous_version', 'extension_version'),
      },
    }),
  logExtensionEnableEvent: (event: ui.ExtensionEnableEvent) =>
    createActionEvent('extension', 'extension_enable', {
      properties: pick(event, 'extension_name', 'setting_scope'),
    }),
  logExtensionDisableEvent: (event: ui.ExtensionDisableEvent) =>
    createActionEvent('extension', 'extension_disable', {
      properties: pick(event, 'extension_name', 'setting_scope'),
    }),
  // The status is split into two fields. For "success" the result is success 1 and no error_type.
  // Any other status gives success 0 and is itself the error_type. A message goes along only for
  // the status "error", and only if prompts may be logged.
  logAuthEvent: (event: ui.AuthEvent, mayLogPrompts: boolean) =>
    createActionEvent('auth', 'auth', {
      properties: {
        ...pick(event, 'auth_type', 'action_type'),
        success: event.status === 'success' ? 1 : 0,
        error_type: event.status === 'success' ? undefined : event.status,
        error_message: mayLogPrompts && event.status === 'error' ? event.error_message : undefined,
      },
    }),
  // The name of the hook is not picked like the others but goes through sanitizeHookName first;
  // keep it out of the pick, or the raw name would be sent. The error follows the same rule as
  // that of a tool call.
  logHookCallEvent: (event: ui.HookCallEvent, mayLogPrompts: boolean) =>
    createActionEvent('hook', `hook_call#${event.hook_event_name}`, {
      properties: {
        ...pick(event, 'hook_event_name', 'hook_type', 'duration_ms', 'exit_code'),
        hook_name: sanitizeHookName(event.hook_name),
        success: event.success ? 1 : 0,
        error: (mayLogPrompts && event.error) || undefined,
      },
    }),
  logSkillLaunchEvent: (event: ui.SkillLaunchEvent) =>
    createActionEvent('tool', 'skill_launch', {
      properties: { ...pick(event, 'skill_name', 'prompt_id'), success: event.success ? 1 : 0 },
    }),

  // The list of models becomes one string, as a property can't hold an array: two ids a and b are
  // sent as ["a","b"]. Of the task only the length is told.
  logArenaSessionStartedEvent: (event: ArenaSessionStartedEvent) =>
    createActionEvent('arena', 'arena_session_started', {
      properties: {
        ...pick(event, 'arena_session_id', 'task_length'),
        model_ids: JSON.stringify(event.model_ids),
      },
    }),
  // Reported per agent. The arena_session_id ties it to the start and the end of the same arena
  // session.
  logArenaAgentCompletedEvent: (event: ArenaAgentCompletedEvent) =>
    createActionEvent('arena', 'arena_agent_completed', {
      properties: {
        ...pick(event, 'arena_session_id', 'agent_session_id', 'agent_model_id', 'status'),
        ...pick(event, 'duration_ms', 'rounds', 'total_tokens', 'input_tokens', 'output_tokens'),
        ...pick(event, 'tool_calls', 'successful_tool_calls', 'failed_tool_calls'),
      },
    }),
  // The counts sum up the session's agents. If there is no winner, the undefined winner_model_id
  // drops out of the body.
  logArenaSessionEndedEvent: (event: ArenaSessionEndedEvent) =>
    createActionEvent('arena', 'arena_session_ended', {
      properties: {
        ...pick(event, 'arena_session_id', 'status', 'duration_ms', 'display_backend'),
        ...pick(event, 'agent_count', 'completed_agents', 'failed_agents', 'cancelled_agents'),
        ...pick(event, 'winner_model_id'),
      },
    }),
};

/**
 * Kept out of USAGE_EVENTS because a new session needs more than a queued event: the logger must
 * first send what belongs to the old session, and then change its session id. A table entry would
 * only queue and maybe flush.
 */
export function createStartSessionUsageEvent(event: StartSessionEvent): UsageEvent {
  return createViewEvent('session', 'session_start', {
    properties: {
      ...pick(event, 'approval_mode', 'core_tools_enabled', 'debug_enabled', 'hooks'),
      ...pick(event, 'ide_enabled', 'interactive_shell_enabled', 'mcp_servers', 'model'),
      ...pick(event, 'sandbox_enabled', 'skills', 'subagents', 'telemetry_enabled'),
      ...pick(event, 'truncate_tool_output_lines', 'truncate_tool_output_threshold'),
    },
  });
}

/**
 * The list of what may be sent. Copying named keys, rather than spreading the event, means that a
 * field added to an event later stays on the machine until it is named here. The compiler refuses
 * a key that the source type doesn't have.
 */
function pick<Source extends object, Key extends keyof Source>(
  source: Source,
  ...keys: Key[]
): Pick<Source, Key> {
  // A key is copied even if its value is undefined, so in a spread it would still override an
  // earlier value of that name. The cast is needed because Object.fromEntries forgets which keys
  // it was given.
  return Object.fromEntries(keys.map(key => [key, source[key]])) as Pick<Source, Key>;
}
