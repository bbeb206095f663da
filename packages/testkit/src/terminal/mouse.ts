import type { PrivateModes } from './privateModes.ts';

export type MouseButton = keyof typeof BUTTON_CODES;

const BUTTON_CODES = { left: 0, middle: 1, right: 2, wheelUp: 64, wheelDown: 65 } as const;

/** Press and release at a row and column from 0. A program that never asked for the mouse gets none. */
export function encodeClick(
  { row, column }: { row: number; column: number },
  button: MouseButton,
  modes: PrivateModes,
): string {
  if (!modes.has(9, 1000, 1002, 1003)) {
    throw new Error('The program has not switched on the mouse.');
  }
  const code = BUTTON_CODES[button];
  const hasRelease = !button.startsWith('wheel') && !modes.has(9);
  if (modes.has(1006)) {
    const place = `${column + 1};${row + 1}`;
    return `\x1b[<${code};${place}M${hasRelease ? `\x1b[<${code};${place}m` : ''}`;
  }
  const report = (reported: number) =>
    `\x1b[M${String.fromCharCode(32 + reported, 33 + column, 33 + row)}`;
  return report(code) + (hasRelease ? report(RELEASED) : '');
}

/** The older form doesn't say which button was released. */
const RELEASED = 3;
