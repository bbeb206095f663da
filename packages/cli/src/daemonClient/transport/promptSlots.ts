import { DaemonPendingPromptLimitError } from '../daemonClientErrors.ts';

const DEFAULT_MAX_PENDING_PROMPTS_PER_SESSION = 10;

/** 0, null and infinity mean that there is no limit. */
export function normalizePendingPromptLimit(value: number | null | undefined): number {
  if (value === undefined) return DEFAULT_MAX_PENDING_PROMPTS_PER_SESSION;
  if (value === null || value === 0 || value === Number.POSITIVE_INFINITY) {
    return Number.POSITIVE_INFINITY;
  }
  if (Number.isInteger(value) && value > 0) return value;
  throw new TypeError('bad maxPendingPromptsPerSession');
}

/** Counts the prompts of this client that wait for the end of their turn. */
export class PromptSlots {
  readonly promptCounts = new Map<string, number>();

  /** Gives what frees the slot again. */
  reserve(sessionId: string, limit: number): () => void {
    if (limit === Number.POSITIVE_INFINITY) return () => {};
    const count = this.promptCounts.get(sessionId) ?? 0;
    if (count >= limit) throw new DaemonPendingPromptLimitError(sessionId, limit, count);
    this.promptCounts.set(sessionId, count + 1);
    let isReleased = false;
    return () => {
      if (isReleased) return;
      isReleased = true;
      const left = (this.promptCounts.get(sessionId) ?? 0) - 1;
      if (left > 0) this.promptCounts.set(sessionId, left);
      else this.promptCounts.delete(sessionId);
    };
  }
}
