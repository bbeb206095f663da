import { setImmediate } from 'node:timers/promises';

/**
 * For long work on the thread that also answers the keyboard: to be awaited at each step. Now and then
 * it lets everything else have its turn.
 */
export function createBreather(sliceMs = 12): () => Promise<void> | undefined {
  let since = performance.now();
  return () => {
    if (performance.now() - since < sliceMs) return undefined;
    return setImmediate().then(() => {
      since = performance.now();
    });
  };
}
