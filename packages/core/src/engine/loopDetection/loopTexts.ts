/*
 * Turns a loop type into a sentence, one for the user with advice on settings and one for the
 * model without it. Both take their wording from `LOOP_TYPE_LABELS`.
 */
import type { LoopType } from '../../telemetry/events/toolEvents.ts';
import { LOOP_TYPE_LABELS } from './repeatedToolCalls.ts';

/** For the user, who may want to change the guard. */
export function formatLoopDetectedMessage(loopType?: string): string {
  // Searching the entries lets any string in: an unknown type finds no label and the brackets are
  // left out.
  const label = Object.entries(LOOP_TYPE_LABELS).find(([type]) => type === loopType)?.[1];
  const detail = label ? ` (${loopType}: ${label})` : '';
  return `Loop detection halted the run${detail}.${adviseOnLoop(loopType)}`;
}

/** For models, which shall not change it. */
export function describeLoop(type: LoopType): string {
  return `The turn was stopped because the model goes in circles: ${LOOP_TYPE_LABELS[type]}.`;
}

function adviseOnLoop(loopType: string | undefined): string {
  // This has to come first: the cap is not in `ALWAYS_ON`, so it would otherwise get the advice to
  // set `model.skipLoopDetection`, which doesn't lift it.
  if (loopType === 'turn_tool_call_cap') return CAP_ADVICE;
  return loopType && ALWAYS_ON.has(loopType)
    ? ' This is an always-on guard and cannot be disabled via `model.skipLoopDetection`.'
    : ' Set the `model.skipLoopDetection` setting to true to disable.';
}

const CAP_ADVICE =
  ' A per-turn tool-call cap was reached. The default is adaptive (allows up to 1000 diverse calls, halting only on repeated calls); an explicitly set `model.maxToolCallsPerTurn` is a hard cap. If the model was repeating the same call, investigate the repetition; otherwise unset the value to use the adaptive default, or raise it (set 0 to disable).';

/**
 * Must agree with the checks that run whatever `getSkipLoopDetection` says, or users are sent to a
 * setting without effect.
 */
const ALWAYS_ON: ReadonlySet<string> = new Set([
  'consecutive_identical_tool_calls',
  'shell_command_stagnation',
  'global_tool_call_duplicate',
  'invalid_tool_params_stagnation',
  'repeated_tool_execution_failure',
]);
