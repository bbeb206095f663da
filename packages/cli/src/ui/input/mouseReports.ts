import type { Writable } from 'node:stream';

export type MouseButton = 'left' | 'middle' | 'right' | 'none';

export type MouseEventName =
  | `${Exclude<MouseButton, 'none'>}-${'press' | 'release'}`
  | 'move'
  | 'scroll-up'
  | 'scroll-down'
  | 'scroll-left'
  | 'scroll-right';

export interface TerminalMouseEvent {
  name: MouseEventName;
  /** Column and row count from 1. */
  col: number;
  row: number;
  shift: boolean;
  meta: boolean;
  ctrl: boolean;
  button: MouseButton;
  /** Of a press: when the first one of a double click came, by `performance.now()`. */
  seriesStart?: number;
}

export interface ParsedMouseReport {
  event: TerminalMouseEvent;
  /** How many characters the report takes. */
  length: number;
}

/** The report in SGR form at the start of a text. */
export function parseSGRMouseEvent(buffer: string): ParsedMouseReport | undefined {
  const report = /^\x1b\[<(\d+);(\d+);(\d+)([Mm])/.exec(buffer);
  if (!report) return undefined;
  const [text, code, col, row, final] = report;
  const event = createMouseEvent(Number(code), Number(col), Number(row), final === 'm');
  return event && { event, length: text.length };
}

/**
 * The older form, `ESC [ M` and three bytes, for terminals that don't know the other one. It doesn't
 * say which button was released.
 */
export function parseX11MouseEvent(bytes: Uint8Array): ParsedMouseReport | undefined {
  const [, , , code, col, row] = bytes;
  if (code === undefined || col === undefined || row === undefined) return undefined;
  const event = createMouseEvent(code - 32, col - 32, row - 32, false);
  return event && { event, length: X11_REPORT_LENGTH };
}

export const X11_REPORT_LENGTH = 6;

export function getEventName(buttonCode: number, isRelease: boolean): MouseEventName | undefined {
  if (buttonCode === 66) return 'scroll-left';
  if (buttonCode === 67) return 'scroll-right';
  if (buttonCode & WHEEL) return buttonCode & 1 ? 'scroll-down' : 'scroll-up';
  if (buttonCode & MOTION) return 'move';
  const button = BUTTONS[buttonCode & 3]!;
  return button === 'none' ? undefined : `${button}-${isRelease ? 'release' : 'press'}`;
}

function createMouseEvent(
  code: number,
  col: number,
  row: number,
  isRelease: boolean,
): TerminalMouseEvent | undefined {
  const name = getEventName(code, isRelease);
  return (
    name && {
      name,
      col,
      row,
      shift: Boolean(code & 4),
      meta: Boolean(code & 8),
      ctrl: Boolean(code & 16),
      button: code & WHEEL ? 'none' : BUTTONS[code & 3]!,
    }
  );
}

const MOTION = 32;
const WHEEL = 64;
const BUTTONS: readonly MouseButton[] = ['left', 'middle', 'right', 'none'];

/** Presses and releases; also movements with a button held down; each movement of the pointer. */
export type MouseTracking = keyof typeof TRACKING_MODES;

export const TRACKING_MODES = { button: 1000, drag: 1002, any: 1003 } as const;

export function enableMouseEvents(output: Writable, tracking: MouseTracking = 'button'): void {
  output.write(`\x1b[?${TRACKING_MODES[tracking]}h\x1b[?1006h`);
}

export function disableMouseEvents(output: Writable, tracking: MouseTracking = 'button'): void {
  output.write(`\x1b[?1006l\x1b[?${TRACKING_MODES[tracking]}l`);
}
