/*
 * Counts how often the classifier of mode `auto` refuses or stays silent, and decides when the
 * user has to judge for himself. The `record` functions take a state and return the next one;
 * nothing is stored here, so the caller must keep what he gets back. `shouldFallback` reads that
 * state and names a reason, which `formatDenialFallbackMessage` puts into words. When the user
 * then approves, `recordFallbackApprove` clears the counts that led there.
 */
import type { AutoModeDenialState } from '../../config/valueTypes.ts';
import type { Content } from '../../engine/content/contentTypes.ts';
import { ToolConfirmationOutcome } from '../../tools/base/toolTypes.ts';

/** After this many refusals or silences in one session the classifier is no help to the user. */
export const MAX_TOTAL_DENIALS = 20;
export const AUTO_MODE_DENIAL_LIMITS = { maxConsecutiveBlock: 3, maxConsecutiveUnavailable: 3 };

export type DenialFallbackReason =
  'total_denial' | 'consecutive_block' | 'consecutive_unavailable' | 'classifier_blocked_retry';

// Each gives a new state, or the very same one when nothing changes. A fingerprint is one exact action.

export function recordAllow(state: AutoModeDenialState, fingerprint?: string): AutoModeDenialState {
  const { pendingManualRetryFingerprint: pending, ...counters } = state;
  // An allowed action takes away only its own mark. With `a` pending, allowing `b` sets the
  // consecutive counts to 0 but leaves `a` marked.
  const isSettled = fingerprint !== undefined && fingerprint === pending;
  const isClear = counters.consecutiveBlock === 0 && counters.consecutiveUnavailable === 0;
  if (isClear && !isSettled) return state;
  return {
    ...counters,
    consecutiveBlock: 0,
    consecutiveUnavailable: 0,
    ...(!isSettled && pending !== undefined && { pendingManualRetryFingerprint: pending }),
  };
}

/**
 * There is room for one fingerprint: a later block replaces it, and a block without one keeps the
 * former. A refusal is still an answer, so the row of silences ends.
 */
export function recordBlock(state: AutoModeDenialState, fingerprint?: string): AutoModeDenialState {
  return {
    ...state,
    consecutiveBlock: state.consecutiveBlock + 1,
    totalBlock: state.totalBlock + 1,
    consecutiveUnavailable: 0,
    ...(fingerprint !== undefined && { pendingManualRetryFingerprint: fingerprint }),
  };
}

/**
 * Leaves `consecutiveBlock` alone. Block, block, silence, block therefore makes three blocks in a
 * row and reaches the limit.
 */
export function recordUnavailable(state: AutoModeDenialState): AutoModeDenialState {
  return {
    ...state,
    consecutiveUnavailable: state.consecutiveUnavailable + 1,
    totalUnavailable: state.totalUnavailable + 1,
  };
}

export function shouldFallback(
  state: AutoModeDenialState,
  fingerprint?: string,
): { fallback: false } | { fallback: true; reason: DenialFallbackReason } {
  const { maxConsecutiveBlock, maxConsecutiveUnavailable } = AUTO_MODE_DENIAL_LIMITS;
  const isRetry = fingerprint !== undefined && fingerprint === state.pendingManualRetryFingerprint;
  // The first that holds wins. With 3 blocks in a row and 20 in total the reason is
  // `total_denial`, whose counts need the wider reset in `recordFallbackApprove`.
  const reason: DenialFallbackReason | undefined =
    (hasReachedTotalCap(state) && 'total_denial') ||
    (state.consecutiveBlock >= maxConsecutiveBlock && 'consecutive_block') ||
    (state.consecutiveUnavailable >= maxConsecutiveUnavailable && 'consecutive_unavailable') ||
    (isRetry && 'classifier_blocked_retry') ||
    undefined;
  return reason ? { fallback: true, reason } : { fallback: false };
}

export function formatDenialFallbackMessage(
  reason: DenialFallbackReason,
  classifierReason?: string,
): string {
  // There is no default, so under strict checks a new reason without a case is a type error.
  switch (reason) {
    case 'classifier_blocked_retry':
      return 'Auto mode previously blocked this exact action. Review it manually.';
    case 'consecutive_block': {
      const detail = classifierReason ? ` (${classifierReason})` : '';
      return `Auto mode reached its consecutive denial limit on this action${detail}. Review it manually.`;
    }
    case 'consecutive_unavailable':
      return 'Auto mode could not classify consecutive actions. Review this action manually.';
    case 'total_denial':
      return 'Auto mode reached its session denial limit. Review this action manually.';
  }
}

/** Of turns that hold nothing but what the user has typed. */
export function extractLastUserPrompt(messages: readonly Content[]): string | undefined {
  // From the newest back. Turns of the user that carry just results of tools have no text and are
  // passed over.
  for (const { role, parts = [] } of messages.toReversed()) {
    const texts = parts.flatMap(({ text }) => text ?? []);
    if (role === 'user' && texts.length > 0) return texts.join(' ');
  }
  return undefined;
}

/**
 * Both kinds share one cap: 12 blocks and 8 silences reach 20.
 */
export function hasReachedTotalCap({ totalBlock, totalUnavailable }: AutoModeDenialState): boolean {
  return totalBlock + totalUnavailable >= MAX_TOTAL_DENIALS;
}

/**
 * Names what is no approval, so an outcome added later counts as one until it is listed here.
 */
export function isApproveOutcome(outcome: ToolConfirmationOutcome): boolean {
  return (
    outcome !== ToolConfirmationOutcome.Cancel &&
    outcome !== ToolConfirmationOutcome.RestorePrevious
  );
}

/** The user approved a call that the classifier had handed over. Gives the same state when nothing changes. */
export function recordFallbackApprove(state: AutoModeDenialState): AutoModeDenialState {
  const consecutive = { consecutiveBlock: 0, consecutiveUnavailable: 0 };
  // At the cap the totals must go back to 0 as well, or the very next action would fall back
  // again. Below it they are kept and go on counting for the session.
  if (hasReachedTotalCap(state)) {
    return { ...state, ...consecutive, totalBlock: 0, totalUnavailable: 0 };
  }
  if (state.consecutiveBlock === 0 && state.consecutiveUnavailable === 0) return state;
  return { ...state, ...consecutive };
}

export function formatDenialStateLog(state: AutoModeDenialState): string {
  return `consecutive ${state.consecutiveBlock} blocked, ${state.consecutiveUnavailable} unavailable; total ${state.totalBlock} blocked, ${state.totalUnavailable} unavailable`;
}
