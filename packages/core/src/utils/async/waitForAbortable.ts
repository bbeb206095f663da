/** Ends with the signal's reason as soon as it is aborted, whatever the work does. */
export async function waitForAbortable<Result>(
  pending: Promise<Result>,
  signal?: AbortSignal,
): Promise<Result> {
  if (!signal) return pending;
  // Work that has begun in spite of it may fail as well, and then nobody else hears of that.
  if (signal.aborted) pending.catch(() => {});
  signal.throwIfAborted();
  return await new Promise((resolve, reject) => {
    const stop = () => reject(signal.reason);
    signal.addEventListener('abort', stop, { once: true });
    pending.then(resolve, reject).finally(() => signal.removeEventListener('abort', stop));
  });
}
