import { splitGraphemes } from '@tarn-code/core/utils/text/formatters';
import { stringWidth, takeWidth } from './textWidth.ts';

/** Keeps start and end of a text, such as a path, within `width` cells. */
export function ellipsizeMiddle(text: string, width: number): string {
  if (width <= 0) return '';
  if (stringWidth(text) <= width) return text;
  if (width <= DOTS.length) return takeWidth(text, width);
  const budget = width - DOTS.length;
  return (
    takeWidth(text, Math.ceil(budget / 2)) + DOTS + takeLastWidth(text, Math.floor(budget / 2))
  );
}

const DOTS = '...';

function takeLastWidth(text: string, budget: number): string {
  let width = 0;
  let start = text.length;
  for (const character of splitGraphemes(text).reverse()) {
    width += stringWidth(character);
    if (width > budget) break;
    start -= character.length;
  }
  return text.slice(start);
}
