import { cutText } from '../../utils/text/formatters.ts';
import { stripAnsiAndControl } from '../../utils/text/sanitizeText.ts';

/** One line of at most that length. What is left out is shown by dots. */
export function compactPreviewText(text: string, maxLength: number): string {
  // No more than can be shown is looked at: a prompt may hold a whole file.
  const start = cutText(text.trimStart(), maxLength * LOOK_AHEAD);
  const line = stripAnsiAndControl(start).replace(/\s+/g, ' ').trim();
  if (line.length <= maxLength) return line;
  return `${cutText(line, maxLength - DOTS.length).trimEnd()}${DOTS}`;
}

/** For lists and pickers. */
export function truncatePromptForDisplay(text: string): string {
  return compactPreviewText(text, DISPLAY_LENGTH);
}

const DISPLAY_LENGTH = 200;
const LOOK_AHEAD = 10;
const DOTS = '...';
