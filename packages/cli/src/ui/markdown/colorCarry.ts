// Colours as terminal sequences, and how they survive the end of a line: the toolkit draws each line by
// itself, so that a colour which began on the line before is lost.

/** Begins a foreground colour. Empty for a text that names no colour. */
export function getColorCode(color: string | undefined): string {
  if (!color) return '';
  const name = color.toLowerCase();
  if (!name.startsWith('#')) return Object.hasOwn(CODES, name) ? `\x1b[${CODES[name]}m` : '';
  if (!HEX_COLOR.test(name)) return '';
  const digits = name.length === 4 ? name.slice(1).replace(/./g, '$&$&') : name.slice(1);
  const value = Number.parseInt(digits, 16);
  return `\x1b[38;2;${value >> 16};${(value >> 8) & 255};${value & 255}m`;
}

const HEX_COLOR = /^#(?:[\da-f]{3}|[\da-f]{6})$/;

const CODES: Readonly<Record<string, number>> = {
  black: 30,
  red: 31,
  green: 32,
  yellow: 33,
  blue: 34,
  magenta: 35,
  cyan: 36,
  white: 37,
  gray: 90,
  grey: 90,
};

export const DEFAULT_FOREGROUND = '\x1b[39m';

/** Colours a text that may hold colours itself; behind it goes on what was there before. */
export function colorize(text: string, color: string | undefined, around = ''): string {
  const code = getColorCode(color);
  return code ? `${code}${text}${around || DEFAULT_FOREGROUND}` : text;
}

export interface SgrSequence {
  /** With its introducer and its end. */
  sequence: string;
  /** The numbers between them. */
  parameters: string;
}

export function readSgrSequence(text: string, index: number): SgrSequence | undefined {
  SGR_SEQUENCE.lastIndex = index;
  const [sequence, parameters = ''] = SGR_SEQUENCE.exec(text) ?? [];
  return sequence === undefined ? undefined : { sequence, parameters };
}

const SGR_SEQUENCE = /\x1b\[([\d;]*)m/y;

/** The sequence of the foreground that holds after another one; empty for the terminal's own. */
export function updateActiveForeground(active: string, parameters: string): string {
  const codes = parameters.split(';').map(code => (code ? Number(code) : Number.NaN));
  if (parameters === '') codes[0] = 0;
  let foreground = active;
  for (let index = 0; index < codes.length; index++) {
    const code = codes[index] ?? Number.NaN;
    if (code === 0 || code === 39) foreground = '';
    else if ((code >= 30 && code <= 37) || (code >= 90 && code <= 97)) foreground = `\x1b[${code}m`;
    else if (code === 38) {
      const length = codes[index + 1] === 5 ? 2 : codes[index + 1] === 2 ? 4 : 0;
      const values = codes.slice(index + 1, index + 1 + length);
      if (length === 0 || values.length < length || values.some(Number.isNaN)) continue;
      foreground = `\x1b[38;${values.join(';')}m`;
      index += length;
    }
  }
  return foreground;
}

/** Ends the colour before each line break and begins it again behind it. */
export function preserveForegroundAcrossLineBreaks(text: string): string {
  if (!text.includes('\n') || !text.includes('\x1b[')) return text;
  let result = '';
  let foreground = '';
  let position = 0;
  while (position < text.length) {
    const sgr = readSgrSequence(text, position);
    if (sgr) {
      result += sgr.sequence;
      foreground = updateActiveForeground(foreground, sgr.parameters);
      position += sgr.sequence.length;
      continue;
    }
    const next = text.indexOf('\x1b[', position + 1);
    const end = next < 0 ? text.length : next;
    const segment = text.slice(position, end);
    result += foreground
      ? segment.replaceAll('\n', `${DEFAULT_FOREGROUND}\n${foreground}`)
      : segment;
    position = end;
  }
  return result;
}

/** The same for bold and its like, and for links. */
export function preserveStylesAcrossLineBreaks(text: string): string {
  if (!text.includes('\n') || !text.includes('\x1b')) return text;
  const open = new Map<string, string>();
  return text.replace(
    STYLE_OR_BREAK,
    (found, style: string | undefined, link: string | undefined) => {
      if (found === '\n') {
        return `${[...open.keys()].reverse().join('')}\n${[...open.values()].join('')}`;
      }
      if (link !== undefined) {
        if (link) open.set(LINK_END, found);
        else open.delete(LINK_END);
      } else if (style !== undefined) {
        const end = STYLE_ENDS[style];
        if (end) open.set(end, found);
        else open.delete(found);
      }
      return found;
    },
  );
}

const STYLE_OR_BREAK = /\n|\x1b\[(\d+)m|\x1b\]8;[^;\x07\x1b]*;([^\x07\x1b]*)\x07/g;
const LINK_END = '\x1b]8;;\x07';

const STYLE_ENDS: Readonly<Record<string, string>> = {
  1: '\x1b[22m',
  3: '\x1b[23m',
  4: '\x1b[24m',
  9: '\x1b[29m',
};

export type TextStyle = 'bold' | 'italic' | 'underline' | 'strikethrough';

export function applyStyle(text: string, style: TextStyle): string {
  const code = STYLE_CODES[style];
  return `\x1b[${code}m${text}${STYLE_ENDS[code]}`;
}

const STYLE_CODES = { bold: 1, italic: 3, underline: 4, strikethrough: 9 } as const;
