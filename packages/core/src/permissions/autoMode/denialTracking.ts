import type { AutoModeDenialState } from '../../config/valueTypes.ts';
import { ToolConfirmationOutcome } from '../../tools/base/toolTypes.ts';

/** After this many refusals or silences in one session the classifier is no help to the user. */
export const MAX_TOTAL_DENIALS = 20;

export function hasReachedTotalCap({ totalBlock, totalUnavailable }: AutoModeDenialState): boolean {
  return totalBlock + totalUnavailable >= MAX_TOTAL_DENIALS;
}

export function isApproveOutcome(outcome: ToolConfirmationOutcome): boolean {
  return (
    outcome !== ToolConfirmationOutcome.Cancel &&
    outcome !== ToolConfirmationOutcome.RestorePrevious
  );
}

/** The user approved a call that the classifier had handed over. Gives the same state when nothing changes. */
export function recordFallbackApprove(state: AutoModeDenialState): AutoModeDenialState {
  const consecutive = { consecutiveBlock: 0, consecutiveUnavailable: 0 };
  if (hasReachedTotalCap(state)) {
    return { ...state, ...consecutive, totalBlock: 0, totalUnavailable: 0 };
  }
  if (state.consecutiveBlock === 0 && state.consecutiveUnavailable === 0) return state;
  return { ...state, ...consecutive };
}

export function formatDenialStateLog(state: AutoModeDenialState): string {
  return `consecutive ${state.consecutiveBlock} blocked, ${state.consecutiveUnavailable} unavailable; total ${state.totalBlock} blocked, ${state.totalUnavailable} unavailable`;
}
