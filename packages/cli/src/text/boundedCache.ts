/** Keeps values up to a number of entries and a size in bytes. The oldest ones go first. */
export class BoundedCache<Value> {
  readonly #entries = new Map<string, { value: Value; size: number }>();
  readonly #entryLimit: number;
  readonly #byteLimit: number;
  readonly #measure: (value: Value) => number;
  #bytes = 0;

  constructor(entryLimit: number, byteLimit: number, measure: (value: Value) => number) {
    this.#entryLimit = entryLimit;
    this.#byteLimit = byteLimit;
    this.#measure = measure;
  }

  get(key: string): Value | undefined {
    return this.#entries.get(key)?.value;
  }

  /** What is larger than the whole cache is not kept, and neither is what stood under its key. */
  remember(key: string, value: Value): void {
    const size = this.#measure(value);
    this.#bytes -= this.#entries.get(key)?.size ?? 0;
    if (size > this.#byteLimit) {
      this.#entries.delete(key);
      return;
    }
    this.#entries.set(key, { value, size });
    this.#bytes += size;
    for (const [oldest, entry] of this.#entries) {
      if (this.#entries.size <= this.#entryLimit && this.#bytes <= this.#byteLimit) break;
      this.#entries.delete(oldest);
      this.#bytes -= entry.size;
    }
  }

  clear(): void {
    this.#entries.clear();
    this.#bytes = 0;
  }
}
