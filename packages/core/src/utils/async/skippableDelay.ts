export interface SkippableDelay {
  /** Fulfilled when the time is over or was skipped; rejected with the signal's reason. */
  promise: Promise<void>;
  skip(): void;
}

/** A wait that a person can end early, such as the one before a model is asked again. */
export function delay(ms: number, signal?: AbortSignal): SkippableDelay {
  const { promise, resolve, reject } = createPromise();
  if (signal?.aborted) {
    reject(signal.reason);
    return { promise, skip() {} };
  }

  const timer = setTimeout(skip, ms);
  signal?.addEventListener('abort', cancel, { once: true });
  return { promise, skip };

  function skip(): void {
    stop();
    resolve();
  }

  function cancel(): void {
    stop();
    reject(signal?.reason);
  }

  function stop(): void {
    clearTimeout(timer);
    signal?.removeEventListener('abort', cancel);
  }
}

interface OpenPromise {
  promise: Promise<void>;
  resolve: () => void;
  reject: (reason: unknown) => void;
}

function createPromise(): OpenPromise {
  let resolve: () => void = () => {};
  let reject: (reason: unknown) => void = () => {};
  const promise = new Promise<void>((onDone, onFail) => {
    resolve = onDone;
    reject = onFail;
  });
  return { promise, resolve, reject };
}
