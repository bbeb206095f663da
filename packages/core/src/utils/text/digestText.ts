import { createHash } from 'node:crypto';

/** Tells texts apart without keeping them. */
export function digestText(text: string): string {
  const hash = createHash('sha256');
  // In UTF-8, a character that is cut in two would look like any other.
  for (let start = 0; start < text.length; start += LARGEST_PIECE) {
    hash.update(text.slice(start, start + LARGEST_PIECE), 'utf16le');
  }
  return hash.digest('base64');
}

const LARGEST_PIECE = 65_536;
