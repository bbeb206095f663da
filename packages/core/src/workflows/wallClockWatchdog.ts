/** Ends a run that takes too long. Time in which it is paused does not count. */
export class WallClockWatchdog {
  private readonly onFire: () => void;
  private timer: NodeJS.Timeout | undefined;
  private remainingMs: number;
  private armedAt = 0;
  private isStopped = false;

  constructor(budgetMs: number, onFire: () => void) {
    this.remainingMs = budgetMs;
    this.onFire = onFire;
    this.resume();
  }

  pause(): void {
    if (!this.timer) return;
    clearTimeout(this.timer);
    this.timer = undefined;
    // With 1000 ms left and the timer armed 300 ms ago, 700 ms remain. A pause after the deadline
    // leaves 0, not a negative delay.
    this.remainingMs = Math.max(0, this.remainingMs - (performance.now() - this.armedAt));
  }

  resume(): void {
    if (this.timer || this.isStopped) return;
    this.armedAt = performance.now();
    this.timer = setTimeout(() => {
      // Being stopped before the callback runs, the watchdog cannot be armed again by a resume
      // that onFire sets off.
      this.stop();
      this.onFire();
    }, this.remainingMs);
    this.timer.unref();
  }

  stop(): void {
    this.pause();
    this.isStopped = true;
  }
}
