/** What it gives back counts only when it is `TAKEN`. */
export type Handler<T> = (event: T) => unknown;

/** A handler gives this for an event that is not for those behind it. */
export const TAKEN = Symbol('taken');

/** What a component needs to hear the events of a channel. */
export interface Subscription<T> {
  subscribe: (handler: Handler<T>) => void;
  unsubscribe: (handler: Handler<T>) => void;
}

/** Hands each event to all who are subscribed at that moment, in the order of their subscription. */
export class EventChannel<T> implements Subscription<T> {
  readonly #handlers = new Set<Handler<T>>();
  /** Events that came before anybody listened, if the channel keeps them. */
  #waiting: T[] | undefined;
  #isReplayScheduled = false;

  constructor({ keepsFirstEvents = false } = {}) {
    if (keepsFirstEvents) this.#waiting = [];
  }

  subscribe = (handler: Handler<T>): void => {
    this.#handlers.add(handler);
    if (!this.#waiting || this.#isReplayScheduled) return;
    this.#isReplayScheduled = true;
    // The components that appear together subscribe together.
    setImmediate(() => this.#replay());
  };

  unsubscribe = (handler: Handler<T>): void => {
    this.#handlers.delete(handler);
  };

  broadcast = (event: T): void => {
    if (this.#waiting) {
      this.#waiting.push(event);
      return;
    }
    // A handler may open a dialog, which must not get the same key, or close one.
    for (const handler of [...this.#handlers]) {
      if (this.#handlers.has(handler) && handler(event) === TAKEN) return;
    }
  };

  #replay(): void {
    this.#isReplayScheduled = false;
    // They may all be gone again: the events wait for the next ones.
    if (this.#handlers.size === 0) return;
    const waiting = this.#waiting ?? [];
    this.#waiting = undefined;
    for (const event of waiting) this.broadcast(event);
  }
}
