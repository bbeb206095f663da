/**
 * A placeholder is one thing: half of one would reach the model in place of the paste. So the cursor
 * never stays inside of it, and whatever deletes a part of it deletes all.
 */
import { cpLen, toCodePoints } from '../../text/textWidth.ts';
import type { TextBuffer } from '../textBuffer/useTextBuffer.ts';

/** The text and its cursor before a key. */
export interface EditStart {
  text: string;
  cursorOffset: number;
}

interface Range {
  start: number;
  end: number;
}

type EditedBuffer = Pick<
  TextBuffer,
  'text' | 'cursorOffset' | 'moveToOffset' | 'replaceRangeByOffset'
>;

export function keepPlaceholdersWhole(
  buffer: EditedBuffer,
  before: EditStart,
  placeholders: readonly string[],
): void {
  if (placeholders.length === 0) return;
  const removed = findRemoved(before.text, buffer);
  if (removed) {
    const { start, end } = removed;
    const hit = findRanges(before.text, placeholders).filter(
      it => it.start < end && start < it.end,
    );
    const from = Math.min(start, ...hit.map(it => it.start));
    const to = Math.max(end, ...hit.map(it => it.end));
    // Between the two there is nothing any more.
    if (from < start || to > end) buffer.replaceRangeByOffset(from, start + to - end, '');
  }
  const { text, cursorOffset } = buffer;
  const inside = findRanges(text, placeholders).find(
    ({ start, end }) => start < cursorOffset && cursorOffset < end,
  );
  if (!inside) return;
  const wentLeft = text === before.text && cursorOffset < before.cursorOffset;
  buffer.moveToOffset(wentLeft ? inside.start : inside.end);
}

/** What a deletion has taken out of a text; nothing for any other change. */
function findRemoved(textBefore: string, { text, cursorOffset }: EditedBuffer): Range | undefined {
  const before = toCodePoints(textBefore);
  const after = toCodePoints(text);
  const length = before.length - after.length;
  if (length <= 0) return undefined;
  let last = 0;
  while (last < after.length && after[last] === before[last]) last++;
  let first = after.length;
  while (first > 0 && after[first - 1] === before[first - 1 + length]) first--;
  if (first > last) return undefined;
  // Of equal characters in a row any may be gone: the cursor stands where it was.
  const start = Math.max(first, Math.min(last, cursorOffset));
  return { start, end: start + length };
}

function findRanges(text: string, placeholders: readonly string[]): Range[] {
  return placeholders.flatMap(placeholder => {
    const ranges: Range[] = [];
    for (let at = text.indexOf(placeholder); at !== -1; ) {
      const start = cpLen(text.slice(0, at));
      ranges.push({ start, end: start + cpLen(placeholder) });
      at = text.indexOf(placeholder, at + placeholder.length);
    }
    return ranges;
  });
}
