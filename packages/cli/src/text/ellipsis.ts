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

/** The most that a column's header may take, so that the narrow ones stay whole. */
export function computeHeaderCap(headerWidths: readonly number[], available: number): number {
  const sorted = [...headerWidths].sort((a, b) => a - b);
  let remaining = available;
  for (const [index, width] of sorted.entries()) {
    const cap = Math.floor(remaining / (sorted.length - index));
    if (width > cap) return Math.max(0, cap);
    remaining -= width;
  }
  return Number.MAX_SAFE_INTEGER;
}
