/** Streams change faster than anybody can read, and each drawing costs. */
export const FRAME_MS = 1000 / 30;

/** Runs something at once, and then at most once in each frame, or in the time that is given. */
export class FrameThrottle {
  private readonly run: () => void;
  private readonly intervalMs: number;
  private lastRun = Number.NEGATIVE_INFINITY;
  private timer: NodeJS.Timeout | undefined;

  constructor(run: () => void, intervalMs = FRAME_MS) {
    this.run = run;
    this.intervalMs = intervalMs;
  }

  schedule(): void {
    if (this.timer) return;
    const wait = this.lastRun + this.intervalMs - performance.now();
    if (wait > 0) this.timer = setTimeout(() => this.flush(), wait);
    else this.flush();
  }

  flush(): void {
    this.cancel();
    this.lastRun = performance.now();
    this.run();
  }

  /** Does at once what still waits. */
  settle(): void {
    if (this.timer) this.flush();
  }

  cancel(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
  }
}
