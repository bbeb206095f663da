/** Lets others wait for a condition; it is looked at again after every change, never on a timer. */
export class Changes {
  readonly #waiting = new Set<() => void>();

  changed(): void {
    for (const look of [...this.#waiting]) look();
  }

  /**
   * Gives the first value of `condition` that is neither undefined nor false. When the limit passes,
   * it fails with what `describe` says about the state of things.
   */
  until<T>(
    condition: () => T | undefined | false,
    { limitMs = 45_000, describe }: WaitOptions,
  ): Promise<T> {
    // Made here, so that its stack names the line that waited.
    const failure = new Error();
    return new Promise<T>((resolve, reject) => {
      const settle = (end: () => void) => {
        clearTimeout(limit);
        this.#waiting.delete(look);
        end();
      };
      const look = () => {
        try {
          const value = condition();
          if (value !== undefined && value !== false) settle(() => resolve(value));
        } catch (error) {
          settle(() => reject(error));
        }
      };
      const limit = setTimeout(() => {
        failure.message = `Waited ${limitMs} ms. ${describe()}`;
        settle(() => reject(failure));
      }, limitMs);
      this.#waiting.add(look);
      look();
    });
  }
}

export interface WaitOptions {
  limitMs?: number | undefined;
  describe: () => string;
}
