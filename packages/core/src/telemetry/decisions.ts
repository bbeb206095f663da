/*
 * Sorts the outcomes of a confirmation into the few decisions that telemetry tells apart, by
 * looking them up in one table.
 */
import { ToolConfirmationOutcome } from '../tools/base/toolTypes.ts';

/** How the user answered, or had answered, the question whether a tool may run. */
export const TOOL_CALL_DECISIONS = ['accept', 'reject', 'modify', 'auto_accept'] as const;
export type ToolCallDecision = (typeof TOOL_CALL_DECISIONS)[number];

export function getDecisionFromOutcome(outcome: ToolConfirmationOutcome): ToolCallDecision {
  // Whatever the table lacks counts as a refusal. The table is `Partial`, so the compiler does not
  // point out a new approving outcome that was left out.
  return DECISIONS[outcome] ?? 'reject';
}

const DECISIONS: Partial<Record<ToolConfirmationOutcome, ToolCallDecision>> = {
  [ToolConfirmationOutcome.ProceedOnce]: 'accept',
  [ToolConfirmationOutcome.ProceedOnceAndSwitchToDefault]: 'accept',
  [ToolConfirmationOutcome.RestorePrevious]: 'accept',
  [ToolConfirmationOutcome.ProceedAlways]: 'auto_accept',
  [ToolConfirmationOutcome.ProceedAlwaysServer]: 'auto_accept',
  [ToolConfirmationOutcome.ProceedAlwaysTool]: 'auto_accept',
  [ToolConfirmationOutcome.ProceedAlwaysProject]: 'auto_accept',
  [ToolConfirmationOutcome.ProceedAlwaysUser]: 'auto_accept',
  [ToolConfirmationOutcome.ModifyWithEditor]: 'modify',
};
