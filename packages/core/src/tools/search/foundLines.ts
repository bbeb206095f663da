import { MASK, replaceUsedKeys } from '../../secrets/usedKeys.ts';
import { cutText, cutTextStart } from '../../utils/text/formatters.ts';
import { compileSearchPattern } from './searchPattern.ts';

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

/**
 * What is shown of a line, without the keys of the user. Nothing when it was found by a part of a key: searches for
 * `TOKEN=a`, `TOKEN=b` and so on would else tell all of it.
 */
export function describeFoundLine(
  line: string,
  matchStart: number,
  pattern: string,
): string | undefined {
  const text = line.replace(/\r?\n?$/, '');
  const rest = replaceUsedKeys(text, KEY_PLACE);
  if (rest === text) return excerptLine(text, matchStart);
  const start = findBesideKeys(rest, pattern);
  if (start === undefined) return undefined;
  const show = (part: string) => part.replaceAll(KEY_PLACE, MASK);
  return excerptLine(show(rest), show(rest.slice(0, start)).length);
}

/**
 * Whether the line is found depends on nothing else than on what is found here. So the pattern has to mean the same to
 * both searches, and no edge of a word may be one because of the key beside it.
 */
function findBesideKeys(rest: string, pattern: string): number | undefined {
  if (!PLAIN_PATTERN.test(pattern)) return undefined;
  const hasEdges = /\\b/.test(pattern);
  const { source, flags } = compileSearchPattern(pattern, false);
  const expression = new RegExp(source, `${flags}g`);
  for (let match = expression.exec(rest); match; match = expression.exec(rest)) {
    const { index } = match;
    const end = index + match[0].length;
    const read = hasEdges ? rest.slice(Math.max(0, index - 1), end + 1) : match[0];
    if (!read.includes(KEY_PLACE)) return index;
    expression.lastIndex = index + String.fromCodePoint(rest.codePointAt(index) ?? 0).length;
  }
  return undefined;
}

/** Without groups, and with one repetition at most: others can take minutes, and this is no thread of its own. */
const PLAIN_SIGN = String.raw`[^\\^$.*+?()[\]{}|]|\\(?:[bdsw]|[^\w<>])|\.|\[(?:\w(?:-\w)?)+\]`;
const PLAIN_PATTERN = new RegExp(
  String.raw`^(?:\(\?i\))?(?:${PLAIN_SIGN}|[\^$|])*(?:(?:${PLAIN_SIGN})[*+?](?:${PLAIN_SIGN}|[\^$|])*)?$`,
);

/** No line has one. */
const KEY_PLACE = '\n';

/** Some files are one line of a million characters. What was found stays in sight. */
function excerptLine(line: string, matchStart: number): string {
  // Not every provider takes a zero character, which binary files are full of.
  const text = line.replaceAll('\0', ' ');
  if (text.length <= MAX_LINE_CHARS) return text;
  const start = Math.max(0, Math.min(matchStart - CHARS_BEFORE, text.length - MAX_LINE_CHARS));
  const end = start + MAX_LINE_CHARS;
  const kept = cutTextStart(cutText(text, end), MAX_LINE_CHARS);
  return `${start > 0 ? '[...]' : ''}${kept}${end < text.length ? '[...]' : ''}`;
}

const MAX_LINE_CHARS = 500;
const CHARS_BEFORE = 100;
