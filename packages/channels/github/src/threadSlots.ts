/** So many threads are worked on at once, and in each one request after the other. */
export class ThreadSlots {
  private readonly max: number;
  private readonly busy = new Set<string>();
  /** Their work waits for a person, and takes no room from others. */
  private readonly resting = new Set<string>();
  private readonly waiting = new Set<() => void>();

  constructor(max: number) {
    this.max = max;
  }

  /** False when the signal came first. */
  async enter(thread: string, signal: AbortSignal): Promise<boolean> {
    while (!signal.aborted && (this.busy.has(thread) || this.isFull)) {
      await this.waitForChange(signal);
    }
    if (signal.aborted) return false;
    this.busy.add(thread);
    return true;
  }

  has(thread: string): boolean {
    return this.busy.has(thread);
  }

  /** Gives what ends the rest. */
  rest(thread: string): () => void {
    this.resting.add(thread);
    this.wake();
    return () => this.resting.delete(thread);
  }

  leave(thread: string): void {
    this.busy.delete(thread);
    this.resting.delete(thread);
    this.wake();
  }

  private get isFull(): boolean {
    return this.busy.size - this.resting.size >= this.max;
  }

  private wake(): void {
    for (const wake of [...this.waiting]) wake();
  }

  private waitForChange(signal: AbortSignal): Promise<void> {
    return new Promise(resolve => {
      const wake = () => {
        this.waiting.delete(wake);
        signal.removeEventListener('abort', wake);
        resolve();
      };
      this.waiting.add(wake);
      signal.addEventListener('abort', wake, { once: true });
    });
  }
}
