import { getCachedStringWidth, takeWidth } from '../../text/textWidth.ts';

export function padToWidth(text: string, width: number): string {
  return text + ' '.repeat(Math.max(0, width - getCachedStringWidth(text)));
}

/** Dots show that something is missing, where there is room for them. */
export function cutWithDots(text: string, width: number): string {
  if (getCachedStringWidth(text) <= width) return text;
  const suffix = width > DOTS.length ? DOTS : '';
  return takeWidth(text, width - suffix.length) + suffix;
}

const DOTS = '...';
