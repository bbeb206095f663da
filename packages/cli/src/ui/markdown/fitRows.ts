import { iterateGraphemes } from '@tarn-code/core/utils/text/formatters';
import { stringWidth } from '../../text/textWidth.ts';
import {
  preserveForegroundAcrossLineBreaks,
  preserveStylesAcrossLineBreaks,
} from './colorCarry.ts';
import { type TextRow, wrapRows } from './wrapText.ts';

/**
 * Terminals do not agree on what stands in one cell: many draw a skin tone beside its emoji, and the letters
 * of `क्ष` one by one. A row that is measured too short loses its end there. For texts that are to be approved
 * each sign counts as if it stood alone, so that no row ever reaches beyond its width.
 */
export function fitRows<Row extends TextRow>(rows: readonly Row[], width: number): Row[] {
  return rows.flatMap(row => (AGREED.test(row.text) ? row : fitRow(row, Math.max(2, width))));
}

/** The rows of a text of which nothing may be cut off. */
export function wrapToFit(text: string, width: number): TextRow[] {
  return fitRows(wrapRows(text, width, { hard: true }), width);
}

/** How many cells a text takes at the most. */
export function getWidestWidth(text: string): number {
  if (AGREED.test(text)) return stringWidth(text);
  let width = 0;
  for (const sign of text.replace(SEQUENCES, '')) width += measureSign(sign);
  return width;
}

function fitRow<Row extends TextRow>(row: Row, width: number): Row[] {
  if (getWidestWidth(row.text) <= width) return [row];
  let text = '';
  let room = width;
  const place = (piece: string, cells: number) => {
    if (cells > room) {
      text += '\n';
      room = width;
    }
    text += piece;
    room -= cells;
  };
  // Blanks that only fill a row up to its end would fill another one.
  for (const [piece, plain] of row.text.trimEnd().matchAll(PIECES)) {
    if (plain === undefined) text += piece;
    else {
      for (const character of iterateGraphemes(plain)) {
        const cells = getWidestWidth(character);
        if (cells <= MOST_CELLS) place(character, cells);
        else for (const part of character) place(part, measureSign(part));
      }
    }
  }
  const lines = preserveForegroundAcrossLineBreaks(preserveStylesAcrossLineBreaks(text));
  const parts = lines.split('\n');
  return parts.map((part, index) => ({
    ...row,
    text: part,
    ...(index < parts.length - 1 && { joiner: '' }),
  }));
}

function measureSign(sign: string): number {
  let width = widths.get(sign);
  if (width === undefined) {
    width = DRAWN_WIDE.test(sign) ? 2 : Math.max(1, stringWidth(sign));
    widths.set(sign, width);
  }
  return width;
}

/** By code point, of which few are in use. */
const widths = new Map<string, number>();

const SEQUENCE = '\\x1b\\[[\\d;]*m|\\x1b\\]8;[^\\x07\\x1b]*\\x07';
const SEQUENCES = new RegExp(SEQUENCE, 'g');
const PIECES = new RegExp(`${SEQUENCE}|([^\\x1b]+)`, 'g');
/** Latin letters, sequences, and the lines and marks that the interface draws itself. */
const AGREED = /^[\x00-\u02ff\u2010-\u2027\u2190-\u21ff\u2500-\u259f]*$/;
const DRAWN_WIDE = /[\u3248-\u324f\p{Regional_Indicator}\p{Emoji_Presentation}\p{Emoji_Modifier}]/u;
/** No character of a living language has more. */
const MOST_CELLS = 8;
