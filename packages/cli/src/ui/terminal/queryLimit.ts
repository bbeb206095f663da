/**
 * Runs when the limit is over, unless the function that it gives is called before. While a program
 * loads, limits run out with the answer lying there unread: what has arrived by then is read first.
 */
export function afterReading(limitMs: number, giveUp: () => void): () => void {
  let isOver = false;
  const timer = setTimeout(() => {
    setImmediate(() => {
      if (!isOver) giveUp();
    });
  }, limitMs);
  return () => {
    isOver = true;
    clearTimeout(timer);
  };
}
