/** All of it, at most `limit` at a time. What fails keeps nothing else from its turn. */
export async function allSettledWithLimit<Item, Result>(
  items: readonly Item[],
  limit: number,
  work: (item: Item) => Promise<Result>,
): Promise<PromiseSettledResult<Result>[]> {
  const outcomes: PromiseSettledResult<Result>[] = [];
  const waiting = items.entries();
  const workOn = async () => {
    for (const [index, item] of waiting) {
      try {
        outcomes[index] = { status: 'fulfilled', value: await work(item) };
      } catch (reason) {
        outcomes[index] = { status: 'rejected', reason };
      }
    }
  };
  const count = Math.min(items.length, Math.max(1, limit));
  await Promise.all(Array.from({ length: count }, workOn));
  return outcomes;
}
