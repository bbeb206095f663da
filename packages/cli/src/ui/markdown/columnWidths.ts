/** What the cells of a column need. */
export interface ColumnNeed {
  /** In one line. */
  natural: number;
  /** So that no word breaks. */
  longestWord: number;
}

export interface ColumnWidths {
  widths: number[];
  /** Words are longer than their column. */
  needsHardWrap: boolean;
}

/** Shares the width of a table among its columns. Borders and blanks beside the cells come on top. */
export function allocateColumnWidths(
  needs: readonly ColumnNeed[],
  available: number,
): ColumnWidths {
  const naturals = needs.map(({ natural }) => Math.max(1, natural));
  if (sum(naturals) <= available) return { widths: naturals, needsHardWrap: false };

  // A single endless word, such as an address, must not take the room of all others.
  const words = needs.map(({ longestWord }) =>
    Math.max(1, Math.min(longestWord, LONGEST_KEPT_WORD)),
  );
  const smallest = sum(words);
  const widths =
    smallest <= available
      ? share(available - smallest, words, naturals)
      : words.map(word => Math.max(1, Math.floor((word * available) / smallest)));
  const needsHardWrap = needs.some(
    ({ longestWord }, column) => longestWord > (widths[column] ?? 0),
  );
  return { widths, needsHardWrap };
}

/** In a narrower column a text is a heap of single letters. */
export function isTooNarrow(
  needs: readonly ColumnNeed[],
  widths: readonly number[],
  available: number,
): boolean {
  const isHeap = needs.some(({ natural }, column) => {
    return (widths[column] ?? 0) < Math.min(natural, SMALLEST_COLUMN);
  });
  return isHeap || sum(widths) > available;
}

const LONGEST_KEPT_WORD = 20;
const SMALLEST_COLUMN = 5;

/** Nobody gets more than the column needs, so what is missing counts and not the whole width. */
function share(rest: number, words: readonly number[], naturals: readonly number[]): number[] {
  const missing = naturals.map((natural, column) => Math.max(0, natural - (words[column] ?? 0)));
  const total = Math.max(1, sum(missing));
  const widths = words.map(
    (word, column) => word + Math.floor((rest * (missing[column] ?? 0)) / total),
  );
  let left = rest - (sum(widths) - sum(words));
  for (const [column, width] of widths.entries()) {
    if (left <= 0) break;
    if (width >= (naturals[column] ?? 0)) continue;
    widths[column] = width + 1;
    left--;
  }
  return widths;
}

function sum(numbers: readonly number[]): number {
  return numbers.reduce((total, number) => total + number, 0);
}
