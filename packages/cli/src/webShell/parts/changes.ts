/** Something that a part of the page shows and that may change. */
export interface Watched {
  /** Gives what ends the listening. */
  onChange(listener: () => void): () => void;
}

export class Changes implements Watched {
  private readonly listeners = new Set<() => void>();

  onChange(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  }

  protected announce(): void {
    for (const listener of [...this.listeners]) listener();
  }
}
