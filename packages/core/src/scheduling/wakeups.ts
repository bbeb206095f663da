import { randomBytes } from 'node:crypto';

/** A prompt for one moment, by which a loop paces itself. */
export interface LoopWakeup {
  id: string;
  fireAtMs: number;
  prompt: string;
}

export const WAKEUP_MIN_SECONDS = 60;
export const WAKEUP_MAX_SECONDS = 3_600;

/** What is no number waits as briefly as allowed. */
export function clampWakeupSeconds(seconds: number): number {
  if (Number.isNaN(seconds)) return WAKEUP_MIN_SECONDS;
  return Math.round(Math.min(WAKEUP_MAX_SECONDS, Math.max(WAKEUP_MIN_SECONDS, seconds)));
}

/** They end with the session. */
export class Wakeups {
  private readonly waiting = new Map<string, LoopWakeup>();

  /** Takes the place of one with the same prompt. */
  schedule(seconds: number, prompt: string, now: number): LoopWakeup {
    for (const { id, prompt: known } of this.list()) if (known === prompt) this.cancel(id);
    const id = randomBytes(4).toString('hex');
    const wakeup = { id, prompt, fireAtMs: now + clampWakeupSeconds(seconds) * 1_000 };
    this.waiting.set(id, wakeup);
    return wakeup;
  }

  cancel(id: string): boolean {
    return this.waiting.delete(id);
  }

  takeDue(now: number): LoopWakeup[] {
    const due = this.list().filter(({ fireAtMs }) => fireAtMs <= now);
    for (const { id } of due) this.waiting.delete(id);
    return due;
  }

  list(): LoopWakeup[] {
    return [...this.waiting.values()];
  }
}
