import type { Stats } from 'node:fs';

/** Of a file that can't be read as a text. A link is only seen when the status was taken without following it. */
export function describeStatKind(status: StatKinds): string {
  const kind = STAT_KINDS.find(([test]) => status[test]());
  return kind?.[1] ?? 'non-regular file';
}

type StatKinds = Pick<Stats, (typeof STAT_KINDS)[number][0]>;

const STAT_KINDS = [
  ['isDirectory', 'directory'],
  ['isSymbolicLink', 'symlink'],
  ['isCharacterDevice', 'character device'],
  ['isBlockDevice', 'block device'],
  ['isFIFO', 'named pipe (FIFO)'],
  ['isSocket', 'socket'],
] as const;

/** The lines from `start`, counted from 0, up to but without `end`. The rest of the text isn't split. */
export function sliceLineRange(content: string, start: number, end?: number): string {
  const from = skipLines(content, 0, start);
  if (from === undefined) return '';
  if (end === undefined) return content.slice(from);
  if (end <= start) return '';
  const next = skipLines(content, from, end - start);
  return content.slice(from, next === undefined ? undefined : next - 1);
}

/** Nothing when the text has fewer lines. */
function skipLines(content: string, from: number, count: number): number | undefined {
  let offset = from;
  for (let line = 0; line < count; line++) {
    const lineEnd = content.indexOf('\n', offset);
    if (lineEnd < 0) return undefined;
    offset = lineEnd + 1;
  }
  return offset;
}
