import { createDeferred, type Deferred } from '../utils/async/deferred.ts';

export type DispatchState = 'pausing' | 'paused' | 'running';

/** Lets so many agents of a run work at once, the others in the order in which they were called. */
export class DispatchScheduler {
  private readonly limit: number;
  private readonly onStateChange: (state: DispatchState) => void;
  private queue: Array<Deferred<void>> = [];
  private active = 0;
  private isPaused = false;

  constructor(limit: number, onStateChange: (state: DispatchState) => void) {
    this.limit = limit;
    this.onStateChange = onStateChange;
  }

  /** Fails with the reason of the signal when that comes before there is room. */
  async run<Result>(signal: AbortSignal, work: () => Promise<Result>): Promise<Result> {
    signal.throwIfAborted();
    const turn = createDeferred();
    const leave = () => {
      this.queue = this.queue.filter(other => other !== turn);
      turn.reject(signal.reason);
    };
    signal.addEventListener('abort', leave, { once: true });
    this.queue.push(turn);
    this.serve();
    try {
      await turn.promise;
    } finally {
      signal.removeEventListener('abort', leave);
    }
    try {
      return await work();
    } finally {
      this.active--;
      if (this.isPaused && this.active === 0) this.onStateChange('paused');
      this.serve();
    }
  }

  /** Those that work go on to their end. False when it is paused already. */
  pause(): boolean {
    if (this.isPaused) return false;
    this.isPaused = true;
    this.onStateChange('pausing');
    if (this.active === 0) this.onStateChange('paused');
    return true;
  }

  /** False when it was not paused. */
  resume(): boolean {
    if (!this.isPaused) return false;
    this.isPaused = false;
    // Those that still work need not end first.
    if (this.active > 0) this.onStateChange('paused');
    this.onStateChange('running');
    this.serve();
    return true;
  }

  private serve(): void {
    while (!this.isPaused && this.active < this.limit) {
      const next = this.queue.shift();
      if (!next) return;
      this.active++;
      next.resolve();
    }
  }
}
