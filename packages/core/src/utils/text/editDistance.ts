/** Levenshtein distance. */
export function getEditDistance(from: string, to: string): number {
  // The row for an empty `from`: reaching n characters takes n insertions, so `ab` starts as 0, 1,
  // 2.
  let previous = Array.from({ length: to.length + 1 }, (_, index) => index);
  for (let row = 1; row <= from.length; row++) {
    const current = [row];
    for (let column = 1; column <= to.length; column++) {
      const replaced = previous[column - 1]! + (from[row - 1] === to[column - 1] ? 0 : 1);
      // A deletion comes from the row above, an insertion from the left.
      current.push(Math.min(replaced, previous[column]! + 1, current[column - 1]! + 1));
    }
    previous = current;
  }
  return previous[to.length]!;
}
