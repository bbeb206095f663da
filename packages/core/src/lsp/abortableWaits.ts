/** Waiting for a server, until it is there, the time is over or the caller has stopped it. */

export async function delayWithAbort(
  ms: number,
  signal?: AbortSignal,
  createError: () => Error = createCancelError,
): Promise<void> {
  if (signal?.aborted) throw createError();
  await new Promise<void>((resolve, reject) => {
    const onAbort = () => {
      clearTimeout(timer);
      reject(createError());
    };
    const timer = setTimeout(() => {
      signal?.removeEventListener('abort', onAbort);
      resolve();
    }, ms);
    signal?.addEventListener('abort', onAbort, { once: true });
  });
}

/** The first of the promise, a cancel and a failure. The clean-up gets a value that comes too late. */
export async function raceStartupAbort<Value>(
  promise: Promise<Value>,
  signal?: AbortSignal,
  cleanUp?: (value: Value) => void,
  failure?: Promise<never>,
): Promise<Value> {
  let isOver = false;
  void promise.then(
    value => {
      if (isOver) cleanUp?.(value);
    },
    () => {},
  );
  let onAbort = () => {};
  const cancelled = new Promise<never>((_, reject) => {
    onAbort = () => reject(createCancelError());
    if (signal?.aborted) onAbort();
    else signal?.addEventListener('abort', onAbort, { once: true });
  });
  try {
    return await Promise.race([cancelled, promise, ...(failure ? [failure] : [])]);
  } catch (error) {
    isOver = true;
    throw error;
  } finally {
    signal?.removeEventListener('abort', onAbort);
  }
}

export function createCancelError(): Error {
  return new Error('LSP server startup cancelled');
}
