/** What the toolkit writes for the terminal, read as lines again. */
import { getCachedStringWidth } from '../../text/textWidth.ts';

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
 * The toolkit cuts rows of wide characters a cell too late. The terminal must not wrap them: the
 * second row would not be counted, and would stay for good.
 */
export function keepInOneRow(lines: readonly string[], columns: number): string {
  return lines
    .map(line => (getCachedStringWidth(line) > columns ? `\x1b[?7l${line}\x1b[?7h\n` : `${line}\n`))
    .join('');
}
