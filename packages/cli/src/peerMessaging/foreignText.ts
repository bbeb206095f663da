import { cutText } from '@tarn-code/core/utils/text/formatters';
import { makeVisibleLine } from '../text/visibleText.ts';

/** The beginning of a text from outside, in one line and with nothing hidden. */
export function showForeignText(text: string): string {
  return makeVisibleLine(
    cutText(text, SHOWN_LENGTH)
      .trim()
      .replace(/(?<!\s)\s*\n\s*/g, ' '),
  );
}

/** More is cut off later. A whole message may be very long. */
export const SHOWN_LENGTH = 4_000;
