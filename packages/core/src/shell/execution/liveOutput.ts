/** Shows what changes at most ten times a second, and never misses the last change. */
export class LiveOutput {
  private readonly show: () => void;
  private timer: NodeJS.Timeout | undefined;
  private shownAt = 0;

  constructor(show: () => void) {
    this.show = show;
  }

  changed(): void {
    if (this.timer) return;
    const wait = this.shownAt + INTERVAL_MS - Date.now();
    this.timer = setTimeout(() => this.flush(), Math.max(0, wait));
  }

  flush(): void {
    if (!this.timer) return;
    this.stop();
    this.shownAt = Date.now();
    this.show();
  }

  stop(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
  }
}

const INTERVAL_MS = 100;
