export const ERASE_LINE = '\x1b[2K';
export const ERASE_END_OF_LINE = '\x1b[K';
export const CURSOR_UP_ONE = '\x1b[1A';
export const CURSOR_DOWN_ONE = '\x1b[1B';
export const CURSOR_LEFT = '\x1b[G';

/** How the toolkit erases a frame: row by row, from the lowest up. */
export const MULTILINE_ERASE_LINES_PATTERN = /\x1b\[2K(?:\x1b\[1A\x1b\[2K)*(?:\x1b\[G)?/g;

/**
 * Erases from the top down after one jump. Terminals that draw while they read show the rows vanish
 * one after the other otherwise.
 */
export function optimizeMultilineEraseLinesWithCount(output: string): {
  output: string;
  optimizedSequenceCount: number;
} {
  let optimizedSequenceCount = 0;
  const optimized = output.replace(MULTILINE_ERASE_LINES_PATTERN, run => {
    const lineCount = run.split(ERASE_LINE).length - 1;
    const cursorUpCount = lineCount - 1;
    if (cursorUpCount <= 1) return run;
    optimizedSequenceCount++;
    const jump = `\x1b[${cursorUpCount}A`;
    const erase = Array.from({ length: lineCount }, () => ERASE_LINE).join(CURSOR_DOWN_ONE);
    return `${jump}${erase}${jump}${CURSOR_LEFT}`;
  });
  return { output: optimized, optimizedSequenceCount };
}

/** In the toolkit's own form. */
export function eraseLines(count: number): string {
  if (count <= 0) return '';
  return Array.from({ length: count }, () => ERASE_LINE).join(CURSOR_UP_ONE) + CURSOR_LEFT;
}

/**
 * From a cursor inside of the frame. A terminal that has become lower without having said so has no
 * rows below it any more, and whoever counted from there would end up too high.
 */
export function eraseFromTop(rowsAbove: number, count: number): string {
  const erase = Array.from({ length: count }, () => ERASE_LINE).join(CURSOR_DOWN_ONE);
  return `${goUp(rowsAbove)}\r\x1b7${erase}\x1b8`;
}

export function goUp(rows: number): string {
  return rows > 0 ? `\x1b[${rows}A` : '';
}
