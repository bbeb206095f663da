import { stringWidth, takeWidth } from './textWidth.ts';

/** The first line of a text, with three dots where something of it is missing. */
export function truncateText(text: string, maxWidth: number): string {
  const limit = Math.max(0, Math.floor(maxWidth));
  if (limit === 0) return '';
  const [line = ''] = text.split(/\r?\n/, 1);
  if (stringWidth(line) <= limit) return line;
  if (limit <= DOTS.length) return truncateToDisplayWidth(line, limit);
  return truncateToDisplayWidth(line, limit - DOTS.length) + DOTS;
}

const DOTS = '...';

/** As many whole characters as fit. */
export function truncateToDisplayWidth(text: string, width: number): string {
  return takeWidth(text, width);
}
