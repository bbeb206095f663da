import { createDeferred } from '@tarn-code/core/utils/async/deferred';

/** Lets only one write at a time touch a file, in the order in which they came. */
export class PathMutexRegistry {
  private readonly tails = new Map<string, Promise<void>>();

  /** `key` is the real path, so that two names of a file are one. */
  async runExclusive<Result>(key: string, run: () => Promise<Result>): Promise<Result> {
    const previous = this.tails.get(key) ?? Promise.resolve();
    const { promise: released, resolve: release } = createDeferred<void>();
    const tail = previous.then(() => released);
    this.tails.set(key, tail);
    await previous;
    try {
      return await run();
    } finally {
      release();
      if (this.tails.get(key) === tail) this.tails.delete(key);
    }
  }
}
