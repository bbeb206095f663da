/** What the cursor stands in, and how a chosen row gets there. */

import { findMentionAtCursor } from '../../../mentions/mentionAtCursor.ts';
import type { Suggestion } from '../../../mentions/suggestion.ts';
import {
  findMidInputSlashCommand,
  isSlashCommand,
} from '../../../slashCommands/model/matchSlashCommand.ts';
import { cpLen, cpSlice, toCodePoints } from '../../../text/textWidth.ts';
import { logicalPosToOffset } from '../../textBuffer/textPositions.ts';
import type { TextBuffer } from '../../textBuffer/useTextBuffer.ts';
import type { CompletionRange } from './slashQuery.ts';

/**
 * Both kinds count columns in code points within the cursor's row. The range to replace comes with
 * a mention, whereas for a slash it is computed from the query and starts at the "/".
 */
export type CompletionTarget =
  | {
      kind: 'slash';
      /** From the "/" up to the cursor. */
      query: string;
      /** The column of the "/". */
      column: number;
      /** Behind other text a name is a hint for the model. */
      isMidInput: boolean;
    }
  | { kind: 'mention'; pattern: string; start: number; end: number };

/**
 * A mention wins over a slash command. Only the first row can hold a command that is run; whatever
 * fails that test is still tried as a mid-input name.
 */
export function findCompletionTarget(
  { lines, cursor }: Pick<TextBuffer, 'lines' | 'cursor'>,
  shellModeActive: boolean,
): CompletionTarget | undefined {
  if (shellModeActive) return undefined;
  const [row, column] = cursor;
  const line = lines[row] ?? '';
  const mention = findMentionAtCursor(line, column);
  if (mention) return { kind: 'mention', ...mention };
  const before = cpSlice(line, 0, column);
  if (row === 0 && isSlashCommand(before)) {
    // With "  /mod" before the cursor, 6 - 4 gives column 2 and the query is "/mod".
    const start = cpLen(before) - cpLen(before.trimStart());
    return {
      kind: 'slash',
      query: before.trimStart(),
      column: start,
      isMidInput: false,
    };
  }
  const midInput = findMidInputSlashCommand(line, column);
  if (!midInput) return undefined;
  const { token, startPos } = midInput;
  return { kind: 'slash', query: token, column: startPos, isMidInput: true };
}

export function acceptSuggestion(
  buffer: Pick<TextBuffer, 'lines' | 'cursor' | 'replaceRangeByOffset'>,
  target: CompletionTarget,
  range: CompletionRange,
  { value, isDirectory }: Suggestion,
): void {
  if (range.start === -1 || range.end === -1) return;
  const isSlash = target.kind === 'slash';
  // Slash ranges count from the "/", so its column is added; mention ranges already count from the
  // start of the line.
  const shift = isSlash ? target.column : 0;
  const start = range.start + shift;
  const end = range.end + shift;
  const [row] = buffer.cursor;
  const characters = toCodePoints(buffer.lines[row] ?? '');
  // An empty range inserts instead of replacing. Behind "/model" as a parent command it is 6 to 6,
  // and the "l" before it calls for a blank; behind "/model " there is one already. A lone "/"
  // gives 1 to 1 and is no new word.
  const isNewWord = isSlash && range.start === range.end && range.start > 1;
  const needsBlankBefore = isNewWord && !/[ /]/.test(characters[start - 1] ?? ' ');
  const next = characters[end];
  // A blank that follows is not doubled. A folder at the end of the line gets none, so that its
  // path can be typed on.
  const needsBlankAfter = next !== ' ' && !(isDirectory && next === undefined);
  buffer.replaceRangeByOffset(
    logicalPosToOffset(buffer.lines, row, start),
    logicalPosToOffset(buffer.lines, row, end),
    `${needsBlankBefore ? ' ' : ''}${value}${needsBlankAfter ? ' ' : ''}`,
  );
}
