// How many cells of a terminal a text takes. Everybody measures with the table that the interface's
// toolkit lays out with: two tables would tear the frame at the first character they disagree on.
import { cutBetweenCharacters, iterateGraphemes } from '@tarn-code/core/utils/text/formatters';
import { stripTerminalControlSequences } from '@tarn-code/core/utils/text/sanitizeText';
import measureWidth from 'string-width';

/** Escape sequences and control characters take no cell, and neither does a tab: expand it first. */
export function stringWidth(text: string): number {
  return PRINTABLE_ASCII.test(text) ? text.length : measurePieces(text);
}

function measurePieces(text: string): number {
  let width = 0;
  // A sequence must not be cut in two. Node's own function leaves the links of many addresses.
  const plain = text.includes('\x1b') ? stripTerminalControlSequences(text) : text;
  for (const piece of cutBetweenCharacters(plain)) width += measureWidth(piece);
  return width;
}

const PRINTABLE_ASCII = /^[\x20-\x7e]*$/;

/** For texts that are measured again with each frame or key. */
export function getCachedStringWidth(text: string): number {
  if (PRINTABLE_ASCII.test(text)) return text.length;
  return getOrCompute(widths, text, measurePieces);
}

const widths = new Map<string, number>();

/** The characters of a text with no surrogate pair cut in two. The list is shared: don't change it. */
export function toCodePoints(text: string): readonly string[] {
  if (ASCII.test(text)) return text.split('');
  return getOrCompute(codePoints, text, it => Array.from(it));
}

const ASCII = /^[\x00-\x7f]*$/;
const codePoints = new Map<string, readonly string[]>();

export function cpLen(text: string): number {
  return SURROGATE.test(text) ? toCodePoints(text).length : text.length;
}

const SURROGATE = /[\ud800-\udfff]/;

/** `text.slice(start, end)`, counted in code points. */
export function cpSlice(text: string, start: number, end?: number): string {
  return toCodePoints(text).slice(start, end).join('');
}

/** At most `maxWidth` cells of a text, the last one an ellipsis when something was cut off. */
export function truncateToWidth(text: string, maxWidth: number): string {
  if (maxWidth <= 0) return '';
  // Of a long text only the start is measured.
  const isLong = text.length > MAX_STRING_LENGTH_TO_CACHE;
  const fits = isLong ? takeWidth(text, maxWidth) === text : getCachedStringWidth(text) <= maxWidth;
  if (fits) return text;
  return takeWidth(text, Math.max(0, maxWidth - stringWidth(ELLIPSIS))) + ELLIPSIS;
}

const ELLIPSIS = '…';

/** As much of the start of a text as fits into `budget` cells. */
export function takeWidth(text: string, budget: number): string {
  let width = 0;
  let end = 0;
  for (const character of iterateGraphemes(text)) {
    width += getCachedStringWidth(character);
    if (width > budget) break;
    end += character.length;
  }
  return text.slice(0, end);
}

/** Replaces tabs by blanks up to the next tab stop of their line. */
export function expandTabs(text: string, tabWidth = 4): string {
  if (!text.includes('\t')) return text;
  return text.split('\n').map(expandLine).join('\n');

  function expandLine(line: string): string {
    const [first = '', ...rest] = line.split('\t');
    let column = stringWidth(first);
    let expanded = first;
    for (const part of rest) {
      const blanks = tabWidth - (column % tabWidth);
      expanded += ' '.repeat(blanks) + part;
      column += blanks + stringWidth(part);
    }
    return expanded;
  }
}

/** Longer texts are seldom asked for twice, and would hold much memory. */
const MAX_STRING_LENGTH_TO_CACHE = 1000;
const MAX_CACHE_ENTRIES = 5000;

function getOrCompute<T>(cache: Map<string, T>, text: string, compute: (text: string) => T): T {
  if (text.length > MAX_STRING_LENGTH_TO_CACHE) return compute(text);
  const known = cache.get(text);
  if (known !== undefined) return known;
  const value = compute(text);
  if (cache.size >= MAX_CACHE_ENTRIES) evictOldestTextCacheEntry(cache);
  cache.set(text, value);
  return value;
}

function evictOldestTextCacheEntry(cache: Map<string, unknown>): void {
  const oldest = cache.keys().next();
  if (!oldest.done) cache.delete(oldest.value);
}
