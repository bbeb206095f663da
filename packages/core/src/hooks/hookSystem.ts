/*
 * Builds the registry, planner, runner and handler once and leads firings through them. An event
 * method packs its arguments into the event's fields, `fire` checks that a hook exists, `run` adds
 * a tracing span where one is needed, and `runByKind` settles how the firing relates to program
 * exit before the handler takes over. Bus requests and session ends join this path at `run`, so
 * artifact listeners hear nothing of them. Message listeners, session hooks and the id of the last
 * ended session live as long as the object.
 */
import type { SessionValues } from '../config/values.ts';
import { runInHookSpan } from '../telemetry/tracing/tracing.ts';
import { readText } from '../utils/json/members.ts';
import type { AggregatedHookResult } from './hookAggregator.ts';
import { type HookEventConfig, HookEventHandler } from './hookEventHandler.ts';
import type { HookEventFields, SessionEndReason } from './hookInputs.ts';
import { type HookMessageListener, HookMessages } from './hookMessages.ts';
import type { DefaultHookOutput } from './hookOutputs.ts';
import { createHookOutput, type HookOutputOf } from './hookOutputs.ts';
import { HookPlanner } from './hookPlanner.ts';
import { HookRegistry, type HookRegistryConfig } from './hookRegistry.ts';
import {
  type HookEventName,
  type HookExecutionRequest,
  type HookExecutionResponse,
  type HookPermissionMode,
  isHookEventName,
} from './hookTypes.ts';
import { HookRunner, type HookRunnerConfig } from './runners/hookRunner.ts';
import { SessionHooksManager } from './sessionHooksManager.ts';
import { hurryAtExit, surviveExit } from './survivingHooks.ts';

/**
 * One object serves the registry, runner, planner and handler alike, so it has to satisfy all
 * their configurations at once.
 */
export interface HookSystemConfig
  extends HookRegistryConfig,
    HookRunnerConfig,
    HookEventConfig,
    Pick<SessionValues, 'getDisableAllHooks'> {
  isTrustedFolder(): boolean | undefined;
}

/** Files and pages that hooks want to have shown, and what they have to do with. */
export interface HookArtifacts {
  hookEventName: HookEventName;
  /**
   * Left out, like `toolCallId`, when the event's fields name no tool, as with `SessionStart`.
   */
  toolName?: string;
  toolCallId?: string;
  artifacts: ReturnType<DefaultHookOutput['getArtifacts']>;
}

/**
 * The one object through which the agent uses hooks. Each firing gives what all hooks of the event
 * have said together, or nothing when none said anything.
 */
export class HookSystem {
  private readonly config: HookSystemConfig;
  private readonly messages = new HookMessages();
  private readonly registry: HookRegistry;
  private readonly runner: HookRunner;
  private readonly sessionHooks = new SessionHooksManager();
  private readonly handler: HookEventHandler;
  /** The session whose end the hooks have heard of. */
  private endedSessionId: string | undefined;
  private readonly artifactListeners = new Set<(artifacts: HookArtifacts) => void>();

  constructor(config: HookSystemConfig) {
    const { messages } = this;
    this.config = config;
    // Field initialisers run before this body, so `messages` exists by the time the registry may
    // want to warn.
    this.registry = new HookRegistry(config, text => messages.send({ type: 'warning', text }));
    // `send` is handed over without its object, so it has to work without `this`.
    this.runner = new HookRunner(config, messages.send);
    const planner = new HookPlanner(config, this.registry, this.sessionHooks);
    this.handler = new HookEventHandler(config, planner, this.runner, {
      onStart: (hook, event) => messages.reportStart(hook, event),
      onEnd: (hook, result) => messages.reportEnd(hook, result),
    });
    // Comes last, once all the parts are wired together. Later changes to the configured hooks
    // come in through `reload`.
    this.registry.processHooksFromConfig();
  }

  /** To be asked before an event is fired: a session without hooks builds no input. */
  hasHooksForEvent(event: string, sessionId = this.config.getSessionId()): boolean {
    // The switch is read anew on each call, so turning hooks off takes effect at the next firing.
    // An unknown event name counts as having no hooks instead of throwing.
    if (this.config.getDisableAllHooks() || !isHookEventName(event)) return false;
    // Configured hooks count for whichever session is asked about; the session's own hooks count
    // for the given id alone.
    return (
      this.registry.getHooksForEvent(event).length > 0 ||
      this.sessionHooks.hasHooksForEvent(event, sessionId)
    );
  }

  async fire<Event extends HookEventName>(
    event: Event,
    fields: HookEventFields[Event],
    signal?: AbortSignal,
  ): Promise<HookOutputOf<Event> | undefined> {
    // Asked again here, so a caller that skipped the question still gets undefined and no hook
    // machinery starts.
    if (!this.hasHooksForEvent(event)) return undefined;
    const { finalOutput } = await this.run(event, fields, signal);
    const output = finalOutput && createHookOutput(event, finalOutput);
    // Artifacts are read out only while somebody listens. Listeners are told before the caller
    // gets the output.
    if (output && this.artifactListeners.size > 0) this.tellArtifacts(event, fields, output);
    return output;
  }

  private tellArtifacts(event: HookEventName, fields: object, output: DefaultHookOutput): void {
    const artifacts = output.getArtifacts();
    if (artifacts.length === 0) return;
    // The fields are looked up by name because this method serves all events, and many of them
    // have no tool.
    const toolName = readText(fields, 'tool_name');
    const toolCallId = readText(fields, 'tool_call_id');
    // Absent values are left out rather than set to undefined. All listeners get this same object,
    // so none should change it.
    const told = {
      hookEventName: event,
      artifacts,
      ...(toolName !== undefined && { toolName }),
      ...(toolCallId !== undefined && { toolCallId }),
    };
    for (const listener of this.artifactListeners) listener(told);
  }

  private run(
    event: HookEventName,
    fields: object,
    signal?: AbortSignal,
  ): Promise<AggregatedHookResult> {
    const run = () => this.runByKind(event, fields, signal);
    // The set stands below the class, which works because it is read when a hook fires, after the
    // module has loaded. `PreToolUse` runs directly, while `Stop` gets a span here.
    return TRACED_WITH_TOOLS.has(event) ? run() : runInHookSpan(event, run);
  }

  private runByKind(
    event: HookEventName,
    fields: object,
    signal?: AbortSignal,
  ): Promise<AggregatedHookResult> {
    // Either signal stops the hooks: the caller's, or the one tied to program exit. Without a
    // caller's signal, the exit signal goes in alone.
    const fire = (exit: AbortSignal) =>
      this.handler.fire(event, fields, signal ? AbortSignal.any([signal, exit]) : exit);
    // Three ways to run: `StopFailure` goes through `surviveExit`, `SessionEnd` through
    // `hurryAtExit`, and an event such as `PreToolUse` straight to the handler with just the
    // caller's signal, if there is one.
    if (UNAWAITED.has(event)) return surviveExit(fire);
    return event === 'SessionEnd' ? hurryAtExit(fire) : this.handler.fire(event, fields, signal);
  }

  /** Serves the session's message bus. */
  async answerRequest(request: HookExecutionRequest): Promise<HookExecutionResponse> {
    const { eventName, input, signal } = request;
    const type = 'hook-execution-response';
    // An unknown name is a failed request, but a known event without hooks is a success with no
    // output.
    if (!isHookEventName(eventName)) return { type, success: false };
    if (!this.hasHooksForEvent(eventName)) return { type, success: true };
    const { success, finalOutput } = await this.run(eventName, input, signal);
    // The output goes back plain. Whoever asked wraps it with `createHookOutput` if needed, as
    // `fireNotificationHook` does.
    return { type, success, ...(finalOutput && { output: finalOutput }) };
  }

  /** The user's own switches stay as they are. */
  async reload(): Promise<void> {
    await this.registry.reloadConfiguredHooks();
    const { config, runner } = this;
    // The runner outlives the reload, so the new address rules have to be handed to it. If
    // reloading the hooks fails, this is not reached and it keeps the former rules.
    runner.httpRunner.updateAllowedUrls(
      config.getAllowedHttpHookUrls(),
      config.getAllowPrivateNetworkHooks(),
    );
  }

  onMessage(listener: HookMessageListener): () => void {
    return this.messages.subscribe(listener);
  }

  onArtifacts(listener: (artifacts: HookArtifacts) => void): () => void {
    // A set holds a function once: added twice, it is called once per firing, and the first
    // removal ends both subscriptions.
    this.artifactListeners.add(listener);
    return () => void this.artifactListeners.delete(listener);
  }

  takePendingHookContext(): string | undefined {
    // Contexts `a` and `b` become two lines. With none, the join gives an empty text, which turns
    // into undefined so that callers need one test.
    return this.runner.asyncRegistry.takeContexts().join('\n') || undefined;
  }

  getRegistry(): HookRegistry {
    return this.registry;
  }

  getSessionHooksManager(): SessionHooksManager {
    return this.sessionHooks;
  }

  removeFunctionHook(sessionId: string, event: HookEventName, hookId: string): boolean {
    return this.sessionHooks.removeFunctionHook(sessionId, event, hookId);
  }

  // Tools

  firePreToolUseEvent(
    tool_name: string,
    tool_input: Record<string, unknown>,
    tool_use_id: string,
    permission_mode?: HookPermissionMode,
    signal?: AbortSignal,
    toolCallId?: string,
  ) {
    // `tool_use_id` and `tool_call_id` are separate fields. The second is present only when the
    // caller has passed a non-empty id.
    const call = { tool_name, tool_input, tool_use_id, ...ofCall(toolCallId) };
    return this.fire('PreToolUse', { permission_mode, ...call }, signal);
  }

  firePostToolUseEvent(
    tool_name: string,
    tool_input: Record<string, unknown>,
    tool_response: Record<string, unknown>,
    tool_use_id: string,
    permission_mode?: HookPermissionMode,
    signal?: AbortSignal,
    toolCallId?: string,
  ) {
    const call = { tool_name, tool_input, tool_response, tool_use_id, ...ofCall(toolCallId) };
    return this.fire('PostToolUse', { permission_mode, ...call }, signal);
  }

  /**
   * Here the use id comes before the tool name, unlike in the other tool events. Both are strings,
   * so the compiler won't notice a swap. A missing mode becomes `default`, whereas
   * `firePreToolUseEvent` passes undefined on.
   */
  firePostToolUseFailureEvent(
    tool_use_id: string,
    tool_name: string,
    tool_input: Record<string, unknown>,
    error: string,
    is_interrupt = false,
    permission_mode: HookPermissionMode = 'default',
    signal?: AbortSignal,
    toolCallId?: string,
  ) {
    const call = { tool_use_id, ...ofCall(toolCallId), tool_name, tool_input };
    const fields = { permission_mode, ...call, error, is_interrupt };
    return this.fire('PostToolUseFailure', fields, signal);
  }

  firePostToolBatchEvent(
    tool_calls: readonly object[],
    permission_mode: HookPermissionMode = 'default',
    signal?: AbortSignal,
  ) {
    return this.fire('PostToolBatch', { permission_mode, tool_calls }, signal);
  }

  /**
   * Takes no id of the call, so artifacts from these hooks reach listeners with a tool name alone.
   */
  firePermissionRequestEvent(
    tool_name: string,
    tool_input: Record<string, unknown>,
    permission_mode?: HookPermissionMode,
    permission_suggestions?: readonly string[],
    signal?: AbortSignal,
  ) {
    const fields = { permission_mode, tool_name, tool_input, permission_suggestions };
    return this.fire('PermissionRequest', fields, signal);
  }

  firePermissionDeniedEvent(
    tool_name: string,
    tool_input: Record<string, unknown>,
    tool_use_id: string,
    reason: string,
    signal?: AbortSignal,
    toolCallId?: string,
  ) {
    const call = { tool_name, tool_input, tool_use_id, ...ofCall(toolCallId) };
    return this.fire('PermissionDenied', { ...call, reason }, signal);
  }

  // Sessions and turns

  fireSessionStartEvent(
    source: string,
    model: string,
    permission_mode: HookPermissionMode = 'default',
    agent_type?: string,
    signal?: AbortSignal,
  ) {
    return this.fire('SessionStart', { permission_mode, source, model, agent_type }, signal);
  }

  /** Several places see a session end. Its hooks hear of it once. Gives what has gone wrong. */
  async fireSessionEndEvent(reason: SessionEndReason): Promise<readonly Error[]> {
    const sessionId = this.config.getSessionId();
    // Without hooks the session is not marked as ended, so a hook added later can still hear of a
    // later call.
    if (this.endedSessionId === sessionId || !this.hasHooksForEvent('SessionEnd')) return [];
    // Set before waiting: a second caller that arrives while the hooks still run gets an empty
    // list at once. After a change of session id, the next end fires again.
    this.endedSessionId = sessionId;
    // Goes to `run` directly because `fire` would drop the errors.
    const { errors } = await this.run('SessionEnd', { reason });
    return errors;
  }

  /**
   * The deleted session is just a field. Which hooks run depends on the current session.
   */
  fireSessionDeleteEvent(deleted_session_id: string) {
    return this.fire('SessionDelete', { deleted_session_id });
  }

  fireUserPromptExpansionEvent(
    command_name: string,
    command_args: string,
    prompt: string,
    signal?: AbortSignal,
  ) {
    return this.fire('UserPromptExpansion', { command_name, command_args, prompt }, signal);
  }

  fireStopFailureEvent(
    error: string,
    error_details?: string,
    last_assistant_message?: string,
    signal?: AbortSignal,
  ) {
    return this.fire('StopFailure', { error, error_details, last_assistant_message }, signal);
  }

  fireInstructionsLoadedEvent(
    file_path: string,
    memory_type: string,
    load_reason: string,
    origin: { triggerFilePath?: string; parentFilePath?: string } = {},
    signal?: AbortSignal,
  ) {
    // Callers use camel case and hooks read snake case, so the two origin paths are renamed here.
    // Without an origin both are undefined.
    const { triggerFilePath: trigger_file_path, parentFilePath: parent_file_path } = origin;
    const file = { file_path, memory_type, load_reason, trigger_file_path, parent_file_path };
    return this.fire('InstructionsLoaded', file, signal);
  }

  // Subagents

  fireSubagentStartEvent(
    agent_id: string,
    agent_type: string,
    permission_mode?: HookPermissionMode,
    signal?: AbortSignal,
  ) {
    return this.fire('SubagentStart', { permission_mode, agent_id, agent_type }, signal);
  }

  fireSubagentStopEvent(
    agent_id: string,
    agent_type: string,
    agent_transcript_path: string,
    last_assistant_message: string,
    stop_hook_active: boolean,
    permission_mode?: HookPermissionMode,
    signal?: AbortSignal,
  ) {
    const agent = { agent_id, agent_type, agent_transcript_path, last_assistant_message };
    return this.fire('SubagentStop', { permission_mode, stop_hook_active, ...agent }, signal);
  }
}

/** The scheduler has spans of its own for them. */
const TRACED_WITH_TOOLS: ReadonlySet<HookEventName> = new Set([
  'PreToolUse',
  'PostToolUse',
  'PostToolUseFailure',
]);

/** The session does not wait for the hooks of these events, and the program may end right afterwards. */
const UNAWAITED: ReadonlySet<HookEventName> = new Set([
  ...(['MessageDisplay', 'StopFailure', 'SessionDelete'] as const),
]);

/**
 * Made for spreading: a missing or empty id adds no key at all, instead of a `tool_call_id` that
 * is undefined.
 */
function ofCall(toolCallId: string | undefined): { tool_call_id?: string } {
  return toolCallId ? { tool_call_id: toolCallId } : {};
}
