/** What the toolkit writes for the terminal, read as lines again. */

/** However many rows the toolkit counts, the frame on the screen is meant. */
export const TOOLKIT_ERASE = /^(?:\x1b\[2K\x1b\[1A)*\x1b\[2K\x1b\[G/;

export function readFrameLines(frame: string): string[] {
  return frame.replace(TOOLKIT_ERASE, '').replace(/\n$/, '').split('\n');
}

/** Each ends with a line feed. */
export function toLines(text: string): string[] {
  return text.split('\n').slice(0, -1);
}

/**
 * The terminal must not wrap a row: the second one would not be counted, and would stay for good. The
 * toolkit cuts rows of wide characters a cell too late, and a terminal may need more cells for a
 * character than we think.
 */
export function keepRowsWhole(output: string): string {
  return `\x1b[?7l${output}\x1b[?7h`;
}
