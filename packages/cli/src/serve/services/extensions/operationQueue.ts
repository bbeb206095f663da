/** Lets a few tasks run at the same time. The others wait for their turn, in the order in which they came. */
export class OperationQueue {
  private readonly limit: number;
  private running = 0;
  private readonly waiting: Array<() => void> = [];

  constructor(limit: number) {
    this.limit = limit;
  }

  get activity(): number {
    return this.running + this.waiting.length;
  }

  /** The task may give its place back before it has ended. */
  async run<Result>(task: (leave: () => void) => Promise<Result>): Promise<Result> {
    if (this.running < this.limit) this.running++;
    // The place is handed over as it is, so nobody comes in between.
    else await new Promise<void>(resolve => this.waiting.push(resolve));
    let hasLeft = false;
    const leave = () => {
      if (hasLeft) return;
      hasLeft = true;
      const next = this.waiting.shift();
      if (next) next();
      else this.running--;
    };
    try {
      return await task(leave);
    } finally {
      leave();
    }
  }
}
