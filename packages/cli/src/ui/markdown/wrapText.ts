import { getCachedStringWidth as stringWidth, takeWidth } from '../../text/textWidth.ts';
import {
  preserveForegroundAcrossLineBreaks,
  preserveStylesAcrossLineBreaks,
} from './colorCarry.ts';

/** One row of the screen. */
export interface TextRow {
  text: string;
  /** What the text has where only the layout breaks it after this row. */
  joiner?: string;
  /** Columns at the start that belong to the layout, such as an indentation or the bar of a quote. */
  lead?: number;
}

interface WrapOptions {
  hard?: boolean;
}

/**
 * The lines of a text with colours, styles and links, each of them complete in itself. Words stay
 * whole, even where they are too long, unless `hard` is set. Chinese and Japanese break anywhere.
 */
export function wrapText(text: string, width: number, options: WrapOptions = {}): string[] {
  return wrapRows(text, width, options).map(row => row.text);
}

/** The same, and each row tells why it ended. */
export function wrapRows(
  text: string,
  width: number,
  { hard = false }: WrapOptions = {},
): TextRow[] {
  if (width <= 0) return [{ text }];
  const rows: TextRow[] = [];
  for (const line of text.trimEnd().split('\n')) wrapLine(line, width, hard, rows);
  const wrapped = preserveForegroundAcrossLineBreaks(
    preserveStylesAcrossLineBreaks(rows.map(row => row.text).join('\n')),
  ).split('\n');
  while (wrapped.length > 1 && stringWidth(wrapped.at(-1) ?? '') === 0) wrapped.pop();
  return wrapped.map((row, index) => ({ ...rows[index], text: row }));
}

function wrapLine(line: string, width: number, hard: boolean, rows: TextRow[]): void {
  if (line.length <= width && PRINTABLE_ASCII.test(line)) {
    rows.push({ text: line });
    return;
  }
  let row = '';
  let rowWidth = 0;
  let blanks = '';
  let word = '';
  let wordWidth = 0;

  for (const [token, sequence] of line.matchAll(TOKENS)) {
    if (sequence) {
      word += token;
    } else if (token.startsWith(' ')) {
      placeWord();
      blanks += token;
    } else {
      for (const [unit] of token.matchAll(UNITS)) {
        if (word && CAN_BREAK.test(unit)) placeWord();
        word += unit;
        wordWidth += stringWidth(unit);
        if (CAN_BREAK.test(unit)) placeWord();
      }
    }
  }
  placeWord();
  rows.push({ text: row });

  function placeWord(): void {
    if (!word) return;
    // The blanks at which a line breaks are gone. Those at its start are its indentation.
    if (rowWidth > 0 && rowWidth + blanks.length + wordWidth > width) {
      endRow(blanks);
      blanks = '';
    }
    row += blanks;
    rowWidth += blanks.length;
    blanks = '';
    if (hard && rowWidth + wordWidth > width) placePieces();
    else {
      row += word;
      rowWidth += wordWidth;
    }
    word = '';
    wordWidth = 0;
  }

  function placePieces(): void {
    for (const [token, sequence] of word.matchAll(TOKENS)) {
      if (sequence) {
        row += token;
        continue;
      }
      let rest = token;
      while (rest) {
        const room = width - rowWidth;
        const piece = cutWidth(rest, room);
        if (!piece && rowWidth > 0) {
          endRow('');
          continue;
        }
        // A character that is wider than the whole line has to stand somewhere.
        const taken = piece || (Array.from(rest)[0] ?? rest);
        row += taken;
        rowWidth += stringWidth(taken);
        rest = rest.slice(taken.length);
      }
    }
  }

  function endRow(joiner: string): void {
    rows.push({ text: row, joiner });
    row = '';
    rowWidth = 0;
  }
}

/** The start of a text that fits into a number of cells. */
export function cutWidth(text: string, width: number): string {
  const start = text.slice(0, Math.max(0, width));
  // One more character could belong to the last one, as an accent does.
  if (PRINTABLE_ASCII.test(text.slice(0, width + 1))) return start;
  // Longer pieces can't fit, and the whole rest of a long line would be read for each of its rows.
  return takeWidth(text.slice(0, width * LONGEST_CHARACTER + LONGEST_CHARACTER), width);
}

const PRINTABLE_ASCII = /^[\x20-\x7e]*$/;
const LONGEST_CHARACTER = 16;

const TOKENS = /(\x1b\[[\d;]*m|\x1b\]8;[^\x07\x1b]*\x07)| +|[^ \x1b]+|\x1b/g;

/** A character of these scripts with the marks that may not be parted from it, or other text. */
const CJK = '\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}';
const OPENING = '「『（【《〈〔［｛“';
const CLOSING = '」』）】》〉〕］｝”、。，．・：；？！ー…';
const UNITS = new RegExp(
  `[${OPENING}]{0,3}[${CJK}][${CLOSING}]*|[^${CJK}${OPENING}]+|[${OPENING}]`,
  'gu',
);
const CAN_BREAK = new RegExp(`[${CJK}]`, 'u');
