/** Escape twice, quickly, empties the input. Any other key in between means something else. */
export class EscapeClearModel {
  private readonly armWindowMs: number;
  private timer: NodeJS.Timeout | undefined;

  constructor(armWindowMs = 500) {
    this.armWindowMs = armWindowMs;
  }

  get armed(): boolean {
    return this.timer !== undefined;
  }

  handleEscape(text: string): 'clear' | 'arm' | 'noop' {
    if (this.armed) {
      this.disarm();
      return 'clear';
    }
    if (text === '') return 'noop';
    this.timer = setTimeout(() => this.disarm(), this.armWindowMs);
    this.timer.unref();
    return 'arm';
  }

  disarm(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
  }
}
