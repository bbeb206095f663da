import { MENTION_PATTERN, TRAILING_MARKS } from '@tarn-code/core/engine/mentions/mentionSyntax';
import { unescapePath } from '@tarn-code/core/utils/paths/paths';
import { cpLen, cpSlice } from '../text/textWidth.ts';

export interface MentionAtCursor {
  /** Columns of what stands behind the "@", in code points. */
  start: number;
  end: number;
  /** What the user has typed up to the cursor, without escapes. */
  pattern: string;
}

/** The mention of a line that the cursor stands in or right behind. */
export function findMentionAtCursor(line: string, column: number): MentionAtCursor | undefined {
  const before = cpSlice(line, 0, column);
  const typed = new RegExp(`${EMPTY_MENTION}|${MENTION_PATTERN}\\\\?$`).exec(before);
  if (!typed) return undefined;
  const start = cpLen(before.slice(0, typed.index + 1));
  const rest = /^(?:\\[^\n]|[^\s\\])*/.exec(cpSlice(line, column))?.[0] ?? '';
  const restOfTarget = rest.replace(TRAILING_MARKS, '');
  const raw = typed[1] ?? '';
  return { start, end: column + cpLen(restOfTarget), pattern: unescapePath(raw) };
}

const EMPTY_MENTION = /(?<=^|[\s([{<])@$/.source;
