/** Calls that fail again and again in the same way. Every conversation with tools watches for them. */
import type { LoopType } from '../../telemetry/events/toolEvents.ts';
import { ToolErrorType } from '../../tools/base/toolTypes.ts';
import { getToolCallFingerprint } from '../chat/toolCallIds.ts';

/** What people read when a turn was ended for going in circles. */
export const LOOP_TYPE_LABELS: Readonly<Record<LoopType, string>> = {
  consecutive_identical_tool_calls: 'the same tool call several times in a row',
  shell_command_stagnation: 'the same repository overview again and again',
  global_tool_call_duplicate: 'the same tool call too often in one turn',
  repetitive_thoughts: 'the same thought several times in a row',
  read_file_loop: 'reading on and on without progress',
  action_stagnation: 'the same tool too many times in a row',
  alternating_tool_call_pattern: 'two tool calls in turns, over and over',
  turn_tool_call_cap: 'too many tool calls in one turn',
  repetitive_content: 'the same text over and over',
  invalid_tool_params_stagnation: 'the same invalid tool call several times in a row',
  repeated_tool_execution_failure: 'the same failing tool call several times in a row',
};

/** An honest cycle of edits and tests repeats its test command often, and this guard is always on. */
export const GLOBAL_DUPLICATE_THRESHOLD = 30;

/** Equal for calls of one tool with equal arguments. */
export function getToolCallRepeatKey(name: string, args: Record<string, unknown> = {}): string {
  return getToolCallFingerprint({ name, args });
}

export interface ToolFailure {
  type?: string;
  message: string;
}

export interface RepeatedToolFailureGuardState {
  /** Names the call and the way in which it failed. */
  failureKey: string | undefined;
  failures: number;
  /** How many batches of calls have ended since the row of failures began. */
  batches: number;
  lastFailure: ToolFailure | undefined;
  /** The model has not been told of this failure's repetition yet. */
  isAdviceDue: boolean;
}

export function createRepeatedToolFailureGuardState(): RepeatedToolFailureGuardState {
  return {
    failureKey: undefined,
    failures: 0,
    batches: 0,
    lastFailure: undefined,
    isAdviceDue: false,
  };
}

/** Takes each finished call in turn. Any other call in between ends the row. */
export function noteFinishedToolCall(
  state: RepeatedToolFailureGuardState,
  name: string,
  args: Record<string, unknown> = {},
  failure?: ToolFailure,
): void {
  if (!failure) {
    Object.assign(state, createRepeatedToolFailureGuardState());
    return;
  }
  const key = describeFailure(name, args, failure);
  if (key !== state.failureKey) Object.assign(state, { failures: 0, batches: 0 });
  state.failures++;
  state.failureKey = key;
  state.lastFailure = failure;
  state.isAdviceDue = state.failures >= ADVISE_AFTER && !hasRepeatedFailureAdvice(failure.message);
}

/** The kind of loop, once the same call has failed too often. */
export function findRepeatedFailureLoop({
  failures,
  lastFailure,
}: RepeatedToolFailureGuardState): LoopType | undefined {
  if (failures < STOP_AFTER) return undefined;
  return lastFailure?.type === ToolErrorType.INVALID_TOOL_PARAMS
    ? 'invalid_tool_params_stagnation'
    : 'repeated_tool_execution_failure';
}

/** What goes with the next request, once for each failure. */
export function takeRepeatedFailureAdvice(
  state: RepeatedToolFailureGuardState,
): string | undefined {
  if (!state.isAdviceDue) return undefined;
  state.isAdviceDue = false;
  return describeRepeatedFailure(state.failures);
}

export function describeRepeatedFailure(count: number): string {
  return `${ADVICE_OPENING} ${count} times in the same way. Change the arguments or the approach.`;
}

/**
 * Arguments that don't pass for the same reason are the same mistake, however else they differ.
 * Other failures of different calls may have little to do with each other.
 */
function describeFailure(
  name: string,
  args: Record<string, unknown>,
  { type = '', message }: ToolFailure,
): string {
  if (type !== ToolErrorType.INVALID_TOOL_PARAMS)
    return `${type} ${getToolCallRepeatKey(name, args)}`;
  const [reason = ''] = message.split(ADVICE_OPENING, 1);
  return `${type} ${name} ${reason.trim()}`;
}

/** The scheduler puts such a sentence into the answer of the call itself. */
function hasRepeatedFailureAdvice(message: string): boolean {
  return message.includes(ADVICE_OPENING);
}

const ADVICE_OPENING = 'The same call has now failed';

// The third identical failure costs the model a sentence; the fifth is a loop.
export const ADVISE_AFTER = 3;
const STOP_AFTER = 5;
