/** Lets one send at a time use a chat, in the order in which they came. */
export class SendQueue {
  private isBusy = false;
  private readonly waiting: Array<() => void> = [];

  get isInUse(): boolean {
    return this.isBusy;
  }

  /** Gives the function that lets the next one in. A request that is aborted leaves the queue. */
  async enter(signal?: AbortSignal): Promise<() => void> {
    signal?.throwIfAborted();
    if (this.isBusy) await this.waitForTurn(signal);
    this.isBusy = true;
    return () => {
      const next = this.waiting.shift();
      if (next) next();
      else this.isBusy = false;
    };
  }

  private waitForTurn(signal?: AbortSignal): Promise<void> {
    return new Promise((resolve, reject) => {
      const enter = () => {
        signal?.removeEventListener('abort', giveUp);
        resolve();
      };
      const giveUp = () => {
        this.waiting.splice(this.waiting.indexOf(enter), 1);
        reject(signal?.reason);
      };
      this.waiting.push(enter);
      signal?.addEventListener('abort', giveUp, { once: true });
    });
  }
}
