import { setImmediate } from 'node:timers/promises';

/** For long work of many short steps: called after each, it lets key presses through now and then. */
export function createPauses(): () => Promise<void> | undefined {
  let pauseAt = Date.now() + BUSY_MS;
  return () => {
    if (Date.now() < pauseAt) return undefined;
    return setImmediate().then(() => {
      pauseAt = Date.now() + BUSY_MS;
    });
  };
}

const BUSY_MS = 20;
