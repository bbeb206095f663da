import { splitGraphemes } from '@tarn-code/core/utils/text/formatters';
import { stringWidth, takeWidth } from './textWidth.ts';

/** Keeps start and end of a text, such as a path, within `width` cells. */
export function ellipsizeMiddle(text: string, width: number): string {
  if (width <= 0) return '';
  // A text may hold a whole file, of which hardly anything is shown.
  const isLong = text.length > width * LONGEST_CHARACTER;
  if (!isLong && stringWidth(text) <= width) return text;
  if (width <= DOTS.length) return takeWidth(text, width);
  const budget = width - DOTS.length;
  return (
    takeWidth(text, Math.ceil(budget / 2)) + DOTS + takeLastWidth(text, Math.floor(budget / 2))
  );
}

const DOTS = '...';
/** In code units for each cell. Flags and families take the most. */
const LONGEST_CHARACTER = 16;

function takeLastWidth(text: string, budget: number): string {
  let width = 0;
  let start = text.length;
  const end = text.slice(-LONGEST_CHARACTER * Math.max(1, budget));
  for (const character of splitGraphemes(end).reverse()) {
    width += stringWidth(character);
    if (width > budget) break;
    start -= character.length;
  }
  return text.slice(start);
}
