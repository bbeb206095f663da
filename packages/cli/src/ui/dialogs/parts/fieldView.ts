import { stringWidth, toCodePoints } from '../../../text/textWidth.ts';

export interface FieldView {
  before: string;
  /** The character under the cursor; a blank behind the end. */
  at: string;
  after: string;
}

/** The part of one line that fits, around its cursor. */
export function cutAroundCursor(text: string, cursor: number, width: number): FieldView {
  const characters = toCodePoints(text);
  const at = characters[cursor] ?? ' ';
  let left = width - stringWidth(at);
  const take = (from: number, step: 1 | -1, room: number): string => {
    let taken = '';
    for (let index = from; characters[index] !== undefined; index += step) {
      const next = step > 0 ? taken + characters[index] : characters[index] + taken;
      if (stringWidth(next) > room || next.length > MOST_SIGNS_PER_CELL * room) break;
      taken = next;
    }
    return taken;
  };
  // What was typed last matters more than what follows.
  const before = take(cursor - 1, -1, left);
  left -= stringWidth(before);
  return { before, at, after: take(cursor + 1, 1, left) };
}

/** Some take no cell at all, and there may be thousands of them. */
const MOST_SIGNS_PER_CELL = 16;

/** Tells how much was typed, and nothing else. */
export function maskSecret(text: string): string {
  return '•'.repeat(Math.min(MAX_MASK, toCodePoints(text).length));
}

const MAX_MASK = 40;
