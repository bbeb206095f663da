/** How soon the second press has to follow the first. */
const DOUBLE_PRESS_TIMEOUT_MS = 800;

/** Tells a key that is pressed twice in a row. Any other key in between means something else. */
export class DoublePress {
  private readonly limitMs: number;
  private timer: NodeJS.Timeout | undefined;

  constructor(limitMs = DOUBLE_PRESS_TIMEOUT_MS) {
    this.limitMs = limitMs;
  }

  /** True for the second press. */
  press(): boolean {
    if (this.timer) {
      this.forget();
      return true;
    }
    this.timer = setTimeout(() => this.forget(), this.limitMs);
    this.timer.unref();
    return false;
  }

  forget(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
  }
}
