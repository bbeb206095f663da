import { captureContext } from './callEntry.ts';

/** Requests that came while a batch was running. Each begins as if it had been called only then. */
export class RequestQueue {
  private readonly waiting: Array<{ serve: () => void }> = [];

  /** Fails when the request is cancelled before its turn has come. */
  wait(signal: AbortSignal, serve: () => Promise<void>): Promise<void> {
    return new Promise((resolve, reject) => {
      const cancel = () => {
        const place = this.waiting.indexOf(queued);
        if (place < 0) return;
        this.waiting.splice(place, 1);
        reject(new Error('Tool call cancelled while in queue.'));
      };
      const inOwnContext = captureContext();
      const queued = {
        serve: () => {
          signal.removeEventListener('abort', cancel);
          inOwnContext(serve).then(resolve, reject);
        },
      };
      this.waiting.push(queued);
      if (signal.aborted) cancel();
      else signal.addEventListener('abort', cancel, { once: true });
    });
  }

  serveNext(): void {
    this.waiting.shift()?.serve();
  }
}
