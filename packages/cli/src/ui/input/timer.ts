/** One thing to do later, at most once at a time. A new start replaces the one before. */
export class Timer {
  readonly #run: () => void;
  #timeout: NodeJS.Timeout | undefined;

  constructor(run: () => void) {
    this.#run = run;
  }

  start(delayMs: number): void {
    clearTimeout(this.#timeout);
    this.#timeout = setTimeout(this.#run, delayMs);
  }

  stop(): void {
    clearTimeout(this.#timeout);
  }
}
