/**
 * For texts that may have many megabytes. Each copy of such a text costs more time than the work on
 * it, so it is looked at piece by piece.
 */
import { cutText } from './formatters.ts';

export function countLineFeeds(text: string, end = text.length): number {
  let count = 0;
  for (let at = text.indexOf('\n'); at >= 0 && at < end; at = text.indexOf('\n', at + 1)) count++;
  return count;
}

/** How many characters both texts begin with. */
export function countEqualStart(one: string, other: string): number {
  const most = Math.min(one.length, other.length);
  let count = 0;
  for (const size of PIECE_SIZES) {
    while (
      count + size <= most &&
      one.slice(count, count + size) === other.slice(count, count + size)
    ) {
      count += size;
    }
  }
  return count;
}

/** How many characters both texts end with, but no more than `most`. */
export function countEqualEnd(one: string, other: string, most: number): number {
  let count = 0;
  const takePiece = (text: string, size: number) =>
    text.slice(text.length - count - size, text.length - count);
  for (const size of PIECE_SIZES) {
    while (count + size <= most && takePiece(one, size) === takePiece(other, size)) count += size;
  }
  return count;
}

/** To the end of the line, and behind as many more. */
export function skipLines(text: string, position: number, count: number): number {
  let end = position;
  for (let line = 0; line <= count; line++) {
    end = text.indexOf('\n', end) + 1;
    if (end === 0) return text.length;
  }
  return end;
}

/** To the start of the line, and in front of as many more. */
export function skipLinesBack(text: string, position: number, count: number): number {
  // The line feed right before a line's start ends another line.
  let start = position + 1;
  for (let line = 0; line <= count && start > 0; line++) {
    start = start < 2 ? 0 : text.lastIndexOf('\n', start - 2) + 1;
  }
  return start;
}

/** No piece ends inside a character. */
export function* splitIntoPieces(text: string, length: number): Generator<string> {
  for (let start = 0; start < text.length; ) {
    const piece = cutText(text.slice(start, start + length + 1), length);
    yield piece;
    start += piece.length;
  }
}

const LARGEST_PIECE = 65_536;
const PIECE_SIZES = [LARGEST_PIECE, 4_096, 256, 16, 1];
