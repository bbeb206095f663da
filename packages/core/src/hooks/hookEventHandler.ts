/** Takes one event from its input record to what all its hooks have said together. */

import type { BackgroundTaskList } from '../agents/background/taskList.ts';
import type { SessionValues } from '../config/values.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import type { SessionSchedules } from '../scheduling/sessionSchedules.ts';
import { HookCallEvent } from '../telemetry/events/interfaceEvents.ts';
import { logHookCall } from '../telemetry/loggers.ts';
import type { TelemetryConfig } from '../telemetry/telemetryConfig.ts';
import { sanitizeHookName } from '../telemetry/usageLogger/hookNames.ts';
import { type AggregatedHookResult, aggregateResults } from './hookAggregator.ts';
import type { HookPlanner } from './hookPlanner.ts';
import {
  getHookId,
  type HookEventName,
  type HookExecutionResult,
  type HookInput,
} from './hookTypes.ts';
import type { HookRunCallbacks, HookRunner } from './runners/hookRunner.ts';

/** What the input of a hook tells of a session. */
export interface HookEventConfig
  extends TelemetryConfig,
    Pick<SessionValues, 'getSessionSourceType' | 'getSessionSourceId' | 'getTargetDir'> {
  getTranscriptPath(): string;
  /**
   * May be undefined, in which case hooks get an empty list of tasks.
   */
  getBackgroundTaskRegistry(): BackgroundTaskList | undefined;
  /**
   * May be undefined as well; hooks then get an empty list of scheduled prompts.
   */
  getCronScheduler(): Pick<SessionSchedules, 'list'> | undefined;
}

/**
 * Holds no state of an event: each call of `fire` builds its own input, so several events can be
 * under way at once as far as this class is concerned.
 */
export class HookEventHandler {
  private readonly config: HookEventConfig;
  private readonly planner: HookPlanner;
  private readonly runner: HookRunner;
  private readonly callbacks: HookRunCallbacks;

  constructor(
    config: HookEventConfig,
    planner: HookPlanner,
    runner: HookRunner,
    callbacks: HookRunCallbacks = {},
  ) {
    this.config = config;
    this.planner = planner;
    this.runner = runner;
    this.callbacks = callbacks;
  }

  /**
   * Builds the input, lets the planner choose the hooks, runs them, merges their results and
   * reports each one. Errors thrown by the planner or the runner aren't caught here and reach the
   * caller; those from the snapshots and the reports are.
   */
  async fire(
    eventName: HookEventName,
    fields: object,
    signal?: AbortSignal,
  ): Promise<AggregatedHookResult> {
    // The fields of the event come second, so they win over a base field of the same name. The
    // input has to be complete before planning, because the planner works from it.
    const input: HookInput = {
      ...createBaseInput(this.config, eventName),
      ...completeFields(this.config, eventName, fields),
    };
    const { hooks, sequential } = this.planner.plan(input);
    const toolUseId = input['tool_use_id'];
    // The id is passed on only when the event has one that is a string; otherwise the key is
    // absent.
    const context = { signal, ...(typeof toolUseId === 'string' && { toolUseId }) };
    const { runner, callbacks } = this;
    const results = sequential
      ? await runner.executeHooksSequential(hooks, eventName, input, callbacks, context)
      : await runner.executeHooksParallel(hooks, eventName, input, callbacks, context);
    const merged = aggregateResults(results, eventName);
    // Only writes to the log. Whether the agent really stops is up to the caller, who gets the
    // merged answer.
    processCommonHookOutputFields(merged);
    // One report for each hook, from its own result and not from the merged answer.
    for (const result of results) report(this.config, input, result);
    return merged;
  }
}

function createBaseInput(config: HookEventConfig, eventName: HookEventName): HookInput {
  // The two source fields are left out when undefined, so a hook can tell by the key whether the
  // session has a source.
  const sourceType = config.getSessionSourceType();
  const sourceId = config.getSessionSourceId();
  return {
    session_id: config.getSessionId(),
    ...(sourceType !== undefined && { source_type: sourceType }),
    ...(sourceId !== undefined && { source_id: sourceId }),
    transcript_path: config.getTranscriptPath(),
    cwd: config.getTargetDir(),
    hook_event_name: eventName,
    timestamp: new Date().toISOString(),
  };
}

/** A hook that wants the agent to go on or to stop should know what else is under way. */
function completeFields(config: HookEventConfig, eventName: HookEventName, fields: object): object {
  // Other events get their fields back untouched, and the registries aren't asked at all.
  if (eventName !== 'Stop' && eventName !== 'SubagentStop') return fields;
  const others = {
    background_tasks: getBackgroundTaskSnapshot(config),
    crons: getCronJobSnapshot(config),
  };
  // The snapshots win over the given fields here, and no defaults are filled in: the caller has to
  // bring `stop_hook_active` and the last message.
  if (eventName === 'SubagentStop') return { ...fields, ...others };
  // Here the given fields come last and win over defaults and snapshots. A caller without a value
  // must leave the key out, since an explicit `undefined` would replace the default.
  return { stop_hook_active: false, last_assistant_message: '', ...others, ...fields };
}

/**
 * Copies a few fields of each task, so hooks don't get the registry's own objects. A single task
 * with an invalid start time makes `toISOString` throw, and then the whole list is empty; the
 * event still fires.
 */
function getBackgroundTaskSnapshot(config: HookEventConfig): object[] {
  try {
    const tasks = config.getBackgroundTaskRegistry()?.getAll() ?? [];
    return tasks.map(({ id, status, subagentType, startTime, description }) => ({
      id,
      status,
      agent_type: subagentType ?? 'unknown',
      started_at: new Date(startTime).toISOString(),
      description,
    }));
  } catch (error) {
    log.debug('Hooks get no list of background tasks:', error);
    return [];
  }
}

/**
 * Works like the snapshot of tasks: any error yields an empty list instead of stopping the event.
 */
function getCronJobSnapshot(config: HookEventConfig): object[] {
  try {
    const jobs = config.getCronScheduler()?.list() ?? [];
    // A time that is missing or 0 leaves out its key, rather than showing a run in 1970.
    return jobs.map(({ id, cronExpr, prompt, recurring, fireAtMs, lastFiredAt }) => ({
      id,
      schedule: cronExpr,
      prompt,
      recurring,
      ...(fireAtMs && { next_run: new Date(fireAtMs).toISOString() }),
      ...(lastFiredAt && { last_run: new Date(lastFiredAt).toISOString() }),
      enabled: true,
    }));
  } catch (error) {
    log.debug('Hooks get no list of scheduled prompts:', error);
    return [];
  }
}

function processCommonHookOutputFields({ finalOutput }: AggregatedHookResult): void {
  if (!finalOutput) return;
  const { systemMessage, suppressOutput } = finalOutput;
  // A suppressed message isn't logged, but a request to stop is noted below in either case.
  if (systemMessage && !suppressOutput) log.warn(`Hook system message: ${systemMessage}`);
  if (finalOutput.shouldStopExecution()) {
    log.debug(`Hook requested to stop execution: ${finalOutput.getEffectiveReason()}`);
  }
}

/** A report that fails takes nothing with it. */
function report(config: HookEventConfig, input: HookInput, result: HookExecutionResult): void {
  // Building the event is inside the `try` too, because by now the hooks have run and their answer
  // must still reach the caller.
  try {
    const event = describeHookCall(input, result, config.getTelemetryLogPromptsEnabled());
    logHookCall(config, event);
  } catch (error) {
    log.debug('A hook call could not be reported:', error);
  }
}

/** What the user writes, and what tools and hooks give back, is told only when the user agrees. */
export function describeHookCall(
  input: HookInput,
  result: HookExecutionResult,
  mayTell: boolean,
): HookCallEvent {
  const { hookConfig, eventName, success, output, exitCode, stdout, stderr, error } = result;
  const { duration } = result;
  const name = getHookId(hookConfig);
  // Without consent the input, the output, both streams and the error message are withheld, and
  // the name is sanitized. Event, hook type, duration, success and exit code are still told.
  if (!mayTell) {
    const program = sanitizeHookName(name);
    return new HookCallEvent(
      eventName,
      hookConfig.type,
      program,
      undefined,
      duration,
      success,
      undefined,
      exitCode,
    );
  }
  // The arguments go by position, so their order must match the shorter call above, where
  // `undefined` holds the places of input and output.
  return new HookCallEvent(
    eventName,
    hookConfig.type,
    name,
    sanitizeHookInputForTelemetry(eventName, input),
    duration,
    success,
    output,
    exitCode,
    stdout,
    stderr,
    error?.message,
  );
}

/** The texts of todo items stay here in any case. */
export function sanitizeHookInputForTelemetry(
  eventName: HookEventName,
  input: Readonly<Record<string, unknown>>,
): Record<string, unknown> {
  // Returns a copy in each case, so changing the result's top-level keys doesn't touch the input
  // that the hooks got.
  if (eventName !== 'TodoCreated' && eventName !== 'TodoCompleted') return { ...input };
  const { todo_content: _content, all_todos: _todos, ...rest } = input;
  if (!('phase' in rest)) return rest;
  // Anything but `postWrite` is told as `validation`, so no unexpected text gets through in this
  // field.
  return { ...rest, phase: rest['phase'] === 'postWrite' ? 'postWrite' : 'validation' };
}

const log = createDebugLogger('HOOKS');
