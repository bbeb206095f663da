import { cutText, cutTextStart } from '../../utils/text/formatters.ts';

export interface FoundLine {
  filePath: string;
  /** Counted from 1. */
  line: number;
  text: string;
}

/** The files are in the order in which they are shown, whatever the order of the search. */
export function groupByFile(lines: readonly FoundLine[]): Map<string, FoundLine[]> {
  const groups = new Map<string, FoundLine[]>();
  for (const found of lines) {
    const group = groups.get(found.filePath);
    if (group) group.push(found);
    else groups.set(found.filePath, [found]);
  }
  return new Map([...groups].sort(([one], [other]) => (one < other ? -1 : 1)));
}

/** Some files are one line of a million characters. What was found stays in sight. */
export function excerptLine(line: string, matchStart: number): string {
  // Not every provider takes a zero character, which binary files are full of.
  const text = line.replace(/\r?\n?$/, '').replaceAll('\0', ' ');
  if (text.length <= MAX_LINE_CHARS) return text;
  const start = Math.max(0, Math.min(matchStart - CHARS_BEFORE, text.length - MAX_LINE_CHARS));
  const end = start + MAX_LINE_CHARS;
  const kept = cutTextStart(cutText(text, end), MAX_LINE_CHARS);
  return `${start > 0 ? '[...]' : ''}${kept}${end < text.length ? '[...]' : ''}`;
}

export const MAX_LINE_CHARS = 500;
const CHARS_BEFORE = 100;
