import { setMaxListeners } from 'node:events';

/**
 * An abort controller of one request below the caller's signal. That signal may live for hours and
 * serve thousands of requests, so its listener has to go when the request is over.
 */
export class LinkedAbort {
  private readonly controller = new AbortController();
  private readonly parent: AbortSignal | undefined;
  private readonly onParentAbort = (): void => this.controller.abort(this.parent?.reason);

  constructor(parent: AbortSignal | undefined) {
    this.parent = parent;
    if (!parent) return;
    if (parent.aborted) {
      this.onParentAbort();
      return;
    }
    // A model may call dozens of tools at once; the platform would warn of a leak on the terminal.
    setMaxListeners(0, parent);
    parent.addEventListener('abort', this.onParentAbort, { once: true });
  }

  get signal(): AbortSignal {
    return this.controller.signal;
  }

  /** Whether the caller wanted the end, and not this request itself. */
  get isParentAborted(): boolean {
    return this.parent?.aborted ?? false;
  }

  abort(): void {
    this.controller.abort();
  }

  /** For work that knows no signal. After an abort it runs on, but its caller doesn't wait for it any more. */
  async wait<T>(work: Promise<T>): Promise<T> {
    const { signal } = this.controller;
    let onAbort = (): void => {};
    const aborted = new Promise<never>((_, reject) => {
      onAbort = () => reject(new DOMException('The request was cancelled.', 'AbortError'));
    });
    if (signal.aborted) onAbort();
    else signal.addEventListener('abort', onAbort, { once: true });
    try {
      return await Promise.race([work, aborted]);
    } finally {
      signal.removeEventListener('abort', onAbort);
    }
  }

  unlink(): void {
    this.parent?.removeEventListener('abort', this.onParentAbort);
  }
}
