/**
 * Cancels the controller together with the signal, until the returned function is called. Joined by
 * `AbortSignal.any`, a signal that lives long would keep something of each request in Node.js 20.
 */
export function followSignal(
  controller: AbortController,
  signal: AbortSignal | null | undefined,
): () => void {
  const cancel = () => controller.abort(signal?.reason);
  if (signal?.aborted) cancel();
  else signal?.addEventListener('abort', cancel, { once: true });
  return () => signal?.removeEventListener('abort', cancel);
}

/** Callers know a cancellation by the name "AbortError", whatever reason the signal carries. */
export function toAbortError({ reason }: AbortSignal): Error {
  if (isAbortError(reason)) return reason;
  const error = new DOMException('This operation was aborted', 'AbortError');
  // The constructor takes no cause everywhere.
  Object.defineProperty(error, 'cause', { value: reason, configurable: true });
  return error;
}

export function isAbortError(error: unknown): error is Error {
  return error instanceof Error && error.name === 'AbortError';
}

/** Ends early, with an abort error, when the signal is cancelled before or during the wait. */
export function waitFor(milliseconds: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const cancel = () => {
      clearTimeout(timer);
      reject(signal && toAbortError(signal));
    };
    const timer = setTimeout(() => {
      signal?.removeEventListener('abort', cancel);
      resolve();
    }, milliseconds);
    if (signal?.aborted) cancel();
    else signal?.addEventListener('abort', cancel, { once: true });
  });
}
