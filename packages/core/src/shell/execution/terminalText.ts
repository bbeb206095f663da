/** Reads text and colours out of a terminal emulator. */
import type { IBufferCell, IBufferLine, Terminal } from '@xterm/headless';
import { coverUsedKeys } from '../../secrets/usedKeys.ts';
import { readMember } from '../../utils/json/members.ts';
import type { AnsiLine, AnsiOutput, AnsiToken } from './executionTypes.ts';

export type TerminalConstructor = typeof Terminal;

/** Loaded on first use, for the whole process. A failed load is remembered too. */
export function loadXtermHeadless(): Promise<TerminalConstructor> {
  // The promise itself is kept, and before anything is awaited, so callers that come during the
  // load share it.
  emulator ??= import('@xterm/headless').then((module: unknown) => {
    // Depending on how the module is loaded, the class is an export of its own or a member of
    // `default`. The first that passes the check is taken.
    const found = [module, readMember(module, 'default')]
      .map(unit => readMember(unit, 'Terminal'))
      .find(isTerminalConstructor);
    if (!found)
      throw new Error('The headless terminal module does not match the expected interface.');
    return found;
  });
  return emulator;
}

let emulator: Promise<TerminalConstructor> | undefined;

/**
 * Looks for methods on the prototype, so that a module of another shape fails at the load and not
 * in the middle of a command.
 */
function isTerminalConstructor(value: unknown): value is TerminalConstructor {
  if (typeof value !== 'function') return false;
  const prototype: unknown = value.prototype;
  return ['write', 'resize', 'dispose'].every(
    name => typeof readMember(prototype, name) === 'function',
  );
}

/** The whole text, scrollback included. Lines that the width has broken are whole again. */
export function serializeTerminalToText({ buffer }: Pick<Terminal, 'buffer'>): string {
  const lines: string[] = [];
  for (let index = 0; index < buffer.active.length; index++) {
    const line = buffer.active.getLine(index);
    if (!line) continue;
    // Trailing blanks are cut only from the last row of a broken line. In the others they may
    // stand between two words.
    const text = line.translateToString(!isContinued(buffer.active.getLine(index + 1)));
    // The first row in the buffer may be the rest of a line whose beginning has left the
    // scrollback. It has nothing to be joined to and starts a line of its own.
    if (line.isWrapped && lines.length > 0) lines[lines.length - 1] += text;
    else lines.push(text);
  }
  return lines
    .map(line => line.trimEnd())
    .join('\n')
    .trimEnd();
}

/** A line that goes on ends with the blanks that were printed. */
function isContinued(next: IBufferLine | undefined): boolean {
  return next?.isWrapped ?? false;
}

/** What is visible, with some screenfuls above it. */
export function renderTerminalView(terminal: Terminal, showColor: boolean): string | AnsiOutput {
  const { active } = terminal.buffer;
  // With 24 rows and a viewport that begins at 100, `end` is 124 and `start` is 52: the visible
  // screen and two more above it. A short buffer limits both ends.
  const end = Math.min(active.viewportY + terminal.rows, active.length);
  const start = Math.max(0, end - SHOWN_SCREENFULS * terminal.rows);
  const lines: AnsiOutput = [];
  /** The rows of one line that the width has broken. */
  let rows: AnsiOutput = [];
  for (let index = start; index < end; index++) {
    const line = active.getLine(index);
    const row = line ? readLine(line, active.getNullCell()) : [];
    // Both lists hold the same array, so a key that is covered through `rows` is covered in
    // `lines` as well.
    lines.push(row);
    rows.push(row);
    if (isContinued(active.getLine(index + 1))) continue;
    coverKeysInRows(rows);
    rows = [];
  }
  // `every` is true for a row without tokens, so empty rows at the bottom go too. Once `lines` is
  // empty, `at` gives undefined and the loop ends.
  while (lines.at(-1)?.every(isBlank)) lines.pop();
  if (showColor) return lines;
  return lines.map(line => line.map(token => token.text).join('')).join('\n');
}

/** A key of the user may be longer than a row. */
function coverKeysInRows(rows: AnsiOutput): void {
  const tokens = rows.flat();
  const text = tokens.map(token => token.text).join('');
  const covered = coverUsedKeys(text);
  if (covered === text) return;
  // Hands the covered text back to the tokens by their old lengths: tokens of 3 and 5 characters
  // get 0 to 3 and 3 to 8. This needs a covered text as long as the one before.
  let start = 0;
  for (const token of tokens) {
    const end = start + token.text.length;
    token.text = covered.slice(start, end);
    start = end;
  }
}

/** Plain text in the form of a styled one. */
export function toAnsiOutput(text: string): AnsiOutput {
  // An empty line becomes a row without tokens, as `readLine` gives it. Each token is a copy,
  // since tokens are changed in place elsewhere.
  return text.split('\n').map(line => (line ? [{ ...PLAIN, text: line }] : []));
}

/**
 * `cell` is filled anew for each column, which saves an object per character. Nothing may keep it
 * beyond its column, so `readCell` copies the values out.
 */
function readLine(line: IBufferLine, cell: IBufferCell): AnsiLine {
  const tokens: AnsiLine = [];
  for (let column = 0; column < line.length; column++) {
    line.getCell(column, cell);
    // The second half of a wide character.
    if (cell.getWidth() === 0) continue;
    const token = readCell(cell);
    const last = tokens.at(-1);
    if (last && hasSameStyle(last, token)) last.text += token.text;
    else tokens.push(token);
  }
  const last = tokens.at(-1);
  // Blanks at the end are cut unless a background, inversion or underline makes them visible. A
  // token that is empty after that is left out.
  if (last && !last.bg && !last.inverse && !last.underline) last.text = last.text.trimEnd();
  return last?.text === '' ? tokens.slice(0, -1) : tokens;
}

/**
 * A cell that was never written has no characters and counts as a blank, which keeps the columns
 * in place. The default colours become empty strings.
 */
function readCell(cell: IBufferCell): AnsiToken {
  return {
    text: cell.getChars() || ' ',
    bold: cell.isBold() !== 0,
    italic: cell.isItalic() !== 0,
    underline: cell.isUnderline() !== 0,
    dim: cell.isDim() !== 0,
    inverse: cell.isInverse() !== 0,
    fg: convertColorToHex(
      cell.getFgColor(),
      cell.isFgRGB() ? 'rgb' : cell.isFgPalette() ? 'palette' : 'default',
      '',
    ),
    bg: convertColorToHex(
      cell.getBgColor(),
      cell.isBgRGB() ? 'rgb' : cell.isBgPalette() ? 'palette' : 'default',
      '',
    ),
  };
}

/**
 * Compares everything but the text. A style that is added to the token has to be added here, or
 * neighbours that differ in it would be merged.
 */
function hasSameStyle(one: AnsiToken, other: AnsiToken): boolean {
  return (
    one.fg === other.fg &&
    one.bg === other.bg &&
    one.bold === other.bold &&
    one.italic === other.italic &&
    one.underline === other.underline &&
    one.dim === other.dim &&
    one.inverse === other.inverse
  );
}

/**
 * Coloured or inverted blanks can be seen, so rows of them stay at the bottom of the view.
 */
function isBlank({ text, bg, inverse }: AnsiToken): boolean {
  return !bg && !inverse && text.trim() === '';
}

export type ColorMode = 'default' | 'palette' | 'rgb';

/**
 * `mode` decides what `color` means: three bytes in one number, or an index into `PALETTE`. An
 * index beyond its 256 entries, such as 300, gives `defaultColor`.
 */
export function convertColorToHex(color: number, mode: ColorMode, defaultColor: string): string {
  if (mode === 'rgb') return toHex([color >> 16, color >> 8, color]);
  return mode === 'palette' ? (PALETTE[color] ?? defaultColor) : defaultColor;
}

/**
 * Keeps the lowest byte of each channel, so callers may pass shifted numbers as they are:
 * `0x0a0bff >> 8` is `0x0a0b` and becomes `0b`.
 */
function toHex(channels: readonly number[]): string {
  return `#${channels.map(channel => (channel & 0xff).toString(16).padStart(2, '0')).join('')}`;
}

/** The usual 16 colours, a cube of 216 and 24 shades of grey. */
const PALETTE: readonly string[] = [
  '#000000',
  '#cd0000',
  '#00cd00',
  '#cdcd00',
  '#0000ee',
  '#cd00cd',
  '#00cdcd',
  '#e5e5e5',
  '#7f7f7f',
  '#ff0000',
  '#00ff00',
  '#ffff00',
  '#5c5cff',
  '#ff00ff',
  '#00ffff',
  '#ffffff',
  ...Array.from({ length: 216 }, (_, index) =>
    toHex([36, 6, 1].map(step => cubeLevel(Math.floor(index / step) % 6))),
  ),
  ...Array.from({ length: 24 }, (_, index) => toHex(Array(3).fill(8 + 10 * index))),
];

/**
 * The levels are 0, 95, 135, 175, 215 and 255. Colour 196 is number 180 of the cube, with the
 * steps 5, 0 and 0, hence `#ff0000`.
 */
function cubeLevel(step: number): number {
  return step === 0 ? 0 : 55 + 40 * step;
}

const PLAIN: Omit<AnsiToken, 'text'> = {
  bold: false,
  italic: false,
  underline: false,
  dim: false,
  inverse: false,
  fg: '',
  bg: '',
};
const SHOWN_SCREENFULS = 3;
