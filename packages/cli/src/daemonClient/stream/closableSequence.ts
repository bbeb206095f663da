import { followSignal, isAbortError } from './abortSignals.ts';

/**
 * A sequence that its reader can close while it waits for the next value. A generator alone would
 * first wait for that value, and hold its connection as long.
 */
export function closableSequence<Value>(
  outer: AbortSignal | undefined,
  generate: (signal: AbortSignal) => AsyncGenerator<Value, void>,
): AsyncIterableIterator<Value, void> {
  const controller = new AbortController();
  const unfollow = followSignal(controller, outer);
  const values = generate(controller.signal);
  const end = { done: true, value: undefined } as const;
  let isClosed = false;
  const close = async () => {
    isClosed = true;
    unfollow();
    controller.abort();
    await values.return().catch(() => {});
    return end;
  };
  return {
    [Symbol.asyncIterator]() {
      return this;
    },
    async next() {
      if (isClosed) return end;
      try {
        const result = await values.next();
        if (result.done) unfollow();
        return result;
      } catch (error) {
        unfollow();
        if (isClosed && isAbortError(error)) return end;
        throw error;
      }
    },
    return: close,
    async throw(error) {
      await close();
      throw error;
    },
  };
}
