/** Runs what concerns one owner in the order in which he has asked for it. A failure stops nothing. */
export class OwnerQueue {
  private readonly tails = new Map<string, Promise<void>>();

  run<Result>(owner: string, operation: () => Result | Promise<Result>): Promise<Result> {
    const result = (this.tails.get(owner) ?? Promise.resolve()).then(operation);
    const tail = result.then(
      () => {},
      () => {},
    );
    this.tails.set(owner, tail);
    void tail.then(() => {
      if (this.tails.get(owner) === tail) this.tails.delete(owner);
    });
    return result;
  }
}
