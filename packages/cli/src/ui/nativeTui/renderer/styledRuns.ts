/**
 * Our own drawings (diffs, Markdown, results of tools) are texts with colour sequences. This toolkit
 * knows only styled spans, and would pass any sequence on to the terminal as it is.
 */

export interface RunStyle {
  /** "#rrggbb", or the number of a colour of the terminal's palette. */
  fg?: string | number;
  bg?: string | number;
  /** Bits of `ATTRIBUTES`. */
  attributes: number;
  url?: string;
}

export interface StyledRun extends RunStyle {
  text: string;
}

/** As the toolkit counts them. */
export const ATTRIBUTES = {
  bold: 1,
  dim: 2,
  italic: 4,
  underline: 8,
  inverse: 32,
  strikethrough: 128,
} as const;

/** Above the eight bits of the style stands the number of a link. */
export const LINK_SHIFT = 8;

/** Whatever is no colour, style or link is left out, with all control characters. */
export function readStyledRuns(text: string): StyledRun[] {
  if (!CONTROLS.test(text)) return text === '' ? [] : [{ text, attributes: 0 }];
  const runs: StyledRun[] = [];
  let style: RunStyle = { attributes: 0 };
  let start = 0;
  const add = (end: number) => {
    const plain = text.slice(start, end).replace(OTHER_CONTROLS, '');
    if (plain) runs.push({ ...style, text: plain });
  };
  for (const match of text.matchAll(SEQUENCE)) {
    add(match.index);
    start = match.index + match[0].length;
    const [, codes, url] = match;
    if (codes !== undefined) style = applyCodes(style, codes);
    else if (url !== undefined) {
      const { url: _, ...rest } = style;
      style = url ? { ...rest, url } : rest;
    }
  }
  add(text.length);
  return runs;
}

const CONTROLS = /[\x00-\x08\x0b-\x1f\x7f-\x9f]/;
const OTHER_CONTROLS = /[\x00-\x08\x0b-\x1f\x7f-\x9f]/g;
/** Colours, links, then any other: control sequences, strings, and two characters. */
const SEQUENCE =
  /\x1b\[([\d;:]*)m|\x1b\]8;[^;\x07\x1b]*;([^\x07\x1b]*)(?:\x07|\x1b\\)|\x1b\[[0-?]*[ -/]*[@-~]|\x1b[\]PX^_][^\x07\x1b]*(?:\x07|\x1b\\)?|\x1b[ -/]*[0-~]/g;

function applyCodes(before: RunStyle, codes: string): RunStyle {
  const style = { ...before };
  const numbers = codes.split(/[;:]/).map(Number);
  for (let index = 0; index < numbers.length; index++) {
    const code = numbers[index] ?? 0;
    const added = ON[code];
    const removed = OFF[code];
    if (code === 0) {
      style.attributes = 0;
      delete style.fg;
      delete style.bg;
    } else if (added) style.attributes |= added;
    else if (removed) style.attributes &= ~removed;
    else if (code === 38 || code === 48) {
      const isFull = numbers[index + 1] === 2;
      const values = numbers.slice(index + 2, index + (isFull ? 5 : 3));
      style[code === 38 ? 'fg' : 'bg'] = isFull ? toHex(values) : (values[0] ?? 0);
      index += isFull ? 4 : 2;
    } else if (code === 39) delete style.fg;
    else if (code === 49) delete style.bg;
    else if (code >= 30 && code <= 37) style.fg = code - 30;
    else if (code >= 90 && code <= 97) style.fg = code - 82;
    else if (code >= 40 && code <= 47) style.bg = code - 40;
    else if (code >= 100 && code <= 107) style.bg = code - 92;
  }
  return style;
}

const ON: Readonly<Record<number, number>> = {
  1: ATTRIBUTES.bold,
  2: ATTRIBUTES.dim,
  3: ATTRIBUTES.italic,
  4: ATTRIBUTES.underline,
  7: ATTRIBUTES.inverse,
  9: ATTRIBUTES.strikethrough,
};
const OFF: Readonly<Record<number, number>> = {
  22: ATTRIBUTES.bold | ATTRIBUTES.dim,
  23: ATTRIBUTES.italic,
  24: ATTRIBUTES.underline,
  27: ATTRIBUTES.inverse,
  29: ATTRIBUTES.strikethrough,
};

function toHex(values: readonly number[]): string {
  return `#${values.map(value => (value & 255).toString(16).padStart(2, '0')).join('')}`;
}
