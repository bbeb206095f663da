import { createDeferred } from '@tarn-code/core/utils/async/deferred';
import { waitForSessionDrain } from '../upkeep/sessionWaits.ts';

/** Changes of one session's history come one after the other; those of others don't wait for them. */
export class HistoryMutations {
  private readonly tails = new Map<string, Promise<unknown>>();

  /** With `timeoutMs`, the operation is given up when others take longer. Its place is kept even then. */
  async run<Result>(
    sessionId: string,
    operation: () => Promise<Result>,
    timeoutMs?: number,
  ): Promise<Result> {
    const before = this.tails.get(sessionId) ?? Promise.resolve();
    const gate = createDeferred<void>();
    const tail = before.then(() => gate.promise);
    this.tails.set(sessionId, tail);
    void tail.then(() => {
      if (this.tails.get(sessionId) === tail) this.tails.delete(sessionId);
    });
    try {
      if (timeoutMs === undefined) await before;
      else await waitForSessionDrain(before, timeoutMs, 'close');
      return await operation();
    } finally {
      gate.resolve();
    }
  }
}
