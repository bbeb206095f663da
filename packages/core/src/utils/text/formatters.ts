export function truncateCodePoints(text: string, max: number): string {
  if (text.length <= max) return text;
  let end = 0;
  for (let count = 0; count < max && end < text.length; count++) {
    end += text.codePointAt(end)! > 0xffff ? 2 : 1;
  }
  return text.slice(0, end);
}

/** `text.slice(0, length)`, one unit shorter where that would split a character. */
export function cutText(text: string, length: number): string {
  return text.slice(0, isInsidePair(text, length) ? length - 1 : length);
}

/** The last `length` units of a text, one fewer where that would split a character. */
export function cutTextStart(text: string, length: number): string {
  const start = Math.max(0, text.length - length);
  return text.slice(isInsidePair(text, start) ? start + 1 : start);
}

/** Beginning and end say most about a long text. */
export function cutMiddle(text: string, length: number): string {
  if (text.length <= length) return text;
  const half = Math.floor(length / 2);
  const start = cutText(text, half);
  const end = cutTextStart(text, half);
  return `${start}\n[… ${text.length - start.length - end.length} characters …]\n${end}`;
}

/** What a reader sees as single characters: an emoji made of seven code points is one. */
export function splitGraphemes(text: string): string[] {
  return /^[\x20-\x7e]*$/.test(text) ? text.split('') : Array.from(iterateGraphemes(text));
}

/** The same one by one, for callers that need only the first of them. */
export function* iterateGraphemes(text: string): Generator<string, void> {
  // Making one takes a good part of the time to the first frame, which can do without.
  segmenter ??= new Intl.Segmenter(undefined, { granularity: 'grapheme' });
  for (const piece of cutBetweenCharacters(text)) {
    for (const { segment } of segmenter.segment(piece)) yield segment;
  }
}

let segmenter: Intl.Segmenter | undefined;

/**
 * Pieces of a long text with no character cut in two. The platform's segmenter takes a time that
 * grows with the square of the length: seconds for some ten thousand characters.
 */
export function* cutBetweenCharacters(text: string): Generator<string, void> {
  let start = 0;
  while (text.length - start > 2 * PIECE_LENGTH) {
    const next = cutText(text.slice(start), 2 * PIECE_LENGTH);
    const gap = next.slice(PIECE_LENGTH).search(SURE_START);
    // Rather one emoji in two than a screen that stands still.
    const piece = gap === -1 ? next : next.slice(0, PIECE_LENGTH + gap);
    yield piece;
    start += piece.length;
  }
  yield text.slice(start);
}

const PIECE_LENGTH = 500;
/** None of these ever belongs to the character before it. */
const SURE_START =
  /[\x20-\x7e\u00c0-\u02ff\u0391-\u0481\u2500-\u259f\u3041-\u3096\u30a1-\u30fa\u4e00-\u9fff]|\ud83d[\ude00-\ude4f]/;

/** "450ms", "3s", "1h 2m 3s"; without trailing zeros "1h" instead of "1h 0m 0s". */
export function formatDuration(ms: number, options: { hideTrailingZeros?: boolean } = {}): string {
  const wholeMs = Math.round(ms);
  if (!(wholeMs > 0)) return '0s';
  if (wholeMs < 1000) return `${wholeMs}ms`;

  const seconds = Math.round(ms / 1000);
  const units = [
    [Math.floor(seconds / 3600), 'h'],
    [Math.floor(seconds / 60) % 60, 'm'],
    [seconds % 60, 's'],
  ] as const;
  const first = units.findIndex(([amount]) => amount > 0);
  const last = options.hideTrailingZeros ? units.findLastIndex(([amount]) => amount > 0) : 2;
  return units
    .slice(first, last + 1)
    .map(([amount, unit]) => `${amount}${unit}`)
    .join(' ');
}

/** Counts of tokens where there is little room: 950, 1.2k, 34k, 1.5m. */
export function fmtTokens(count: number): string {
  if (count < 1_000) return String(count);
  const [value, unit] = count < 999_500 ? [count / 1_000, 'k'] : [count / 1_000_000, 'm'];
  return `${value < 10 ? value.toFixed(1).replace('.0', '') : Math.round(value)}${unit}`;
}

/** The unit is chosen after rounding, so that nothing reads "1024.0 KB". */
export function formatMemoryUsage(bytes: number): string {
  const kilobytes = bytes / 1024;
  if (Number(kilobytes.toFixed(1)) < 1024) return `${kilobytes.toFixed(1)} KB`;
  const megabytes = kilobytes / 1024;
  if (Number(megabytes.toFixed(1)) < 1024) return `${megabytes.toFixed(1)} MB`;
  return `${(megabytes / 1024).toFixed(2)} GB`;
}

function isInsidePair(text: string, index: number): boolean {
  return index > 0 && index < text.length && text.codePointAt(index - 1)! > 0xffff;
}
