/** At most `max` code points of a text. */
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

/** What a reader sees as single characters: an emoji made of seven code points is one. */
export function splitGraphemes(text: string): string[] {
  if (/^[\x20-\x7e]*$/.test(text)) return text.split('');
  segmenter ??= new Intl.Segmenter(undefined, { granularity: 'grapheme' });
  return Array.from(segmenter.segment(text), part => part.segment);
}

let segmenter: Intl.Segmenter | undefined;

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
