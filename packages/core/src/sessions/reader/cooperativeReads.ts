import { setImmediate as nextTurn } from 'node:timers/promises';

export const COOPERATIVE_READ_BYTE_BUDGET = 4 * 1024 * 1024;
export const COOPERATIVE_READ_TIME_BUDGET_MS = 12;

/** Lets other work of the process go on while a long transcript is read. */
export class CooperativeReadScheduler {
  private processedBytes = 0;
  private sliceStart = performance.now();

  async afterUnit(bytes: number): Promise<void> {
    this.processedBytes += bytes;
    const isShort =
      this.processedBytes < COOPERATIVE_READ_BYTE_BUDGET &&
      performance.now() - this.sliceStart < COOPERATIVE_READ_TIME_BUDGET_MS;
    if (isShort) return;
    await nextTurn();
    this.processedBytes = 0;
    this.sliceStart = performance.now();
  }
}
