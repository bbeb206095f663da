/** The listeners of one subject. When one of them fails, the others are told all the same. */
export class Listeners<Values extends unknown[] = []> {
  private readonly listeners = new Set<(...values: Values) => void>();
  private readonly onError: (error: unknown) => void;

  constructor(onError: (error: unknown) => void) {
    this.onError = onError;
  }

  /** Gives a function that unsubscribes. */
  readonly add = (listener: (...values: Values) => void): (() => void) => {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  };

  tell(...values: Values): void {
    for (const listener of [...this.listeners]) {
      try {
        listener(...values);
      } catch (error) {
        this.onError(error);
      }
    }
  }
}
