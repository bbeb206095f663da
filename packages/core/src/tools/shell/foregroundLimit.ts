import { BACKGROUND_REASON } from '../../shell/execution/abortReason.ts';
import type { WantedInput } from '../../shell/execution/inputWatch.ts';
import { getAbortReasonName } from '../../utils/errors/errors.ts';

/**
 * The signal of one foreground command. It fires with the signal of the call, when the time is up,
 * and when the user moves this command, and nothing else, to the background.
 */
export class ForegroundLimit {
  readonly startedAt = Date.now();
  /** 0: none. */
  readonly timeoutMs: number;
  /** What the command was waiting for when it was stopped for that. */
  wantedInput: WantedInput | undefined;
  private readonly controller = new AbortController();
  private readonly parent: AbortSignal;
  private readonly timer: NodeJS.Timeout | undefined;
  private readonly onParentAbort = (): void => this.controller.abort(this.parent.reason);

  constructor(parent: AbortSignal, timeoutMs: number) {
    this.parent = parent;
    this.timeoutMs = timeoutMs;
    if (parent.aborted) this.onParentAbort();
    else parent.addEventListener('abort', this.onParentAbort, { once: true });
    if (timeoutMs === 0) return;
    this.timer = setTimeout(() => {
      this.controller.abort(new DOMException('The command took too long.', 'TimeoutError'));
    }, timeoutMs);
  }

  get signal(): AbortSignal {
    return this.controller.signal;
  }

  get elapsedMs(): number {
    return Date.now() - this.startedAt;
  }

  /** The model can do it another way at once, instead of when the time is up. */
  stopForInput(wanted: WantedInput): void {
    if (this.signal.aborted) return;
    this.wantedInput = wanted;
    this.controller.abort(new DOMException('Nobody answers the command.', 'AbortError'));
  }

  moveToBackground(): void {
    this.controller.abort(BACKGROUND_REASON);
  }

  release(): void {
    clearTimeout(this.timer);
    this.parent.removeEventListener('abort', this.onParentAbort);
  }
}

export function isTimeout(signal: AbortSignal): boolean {
  return getAbortReasonName(signal) === 'TimeoutError';
}

/** What the model asks for, within bounds; else what the user has set. */
export function getForegroundTimeout(
  asked: number | undefined,
  configured: number | undefined,
): number {
  const isUsable = configured !== undefined && configured >= 0;
  const usual = isUsable ? Math.min(configured, LONGEST_TIMER_MS) : DEFAULT_TIMEOUT_MS;
  if (!asked) return usual;
  return Math.min(asked, Math.max(MAX_TIMEOUT_MS, usual));
}

const DEFAULT_TIMEOUT_MS = 2 * 60_000;
/** A timer with more than that, which is 24 days, fires at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;
export const MAX_TIMEOUT_MS = 10 * 60_000;
