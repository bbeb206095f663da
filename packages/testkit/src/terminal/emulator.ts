/*
 * Runs a terminal in memory, so that a program's output can be judged by what it does to a real
 * screen. Output written to `screen` passes its parser, where handlers note private modes in
 * `modes` and keyboard flags in `keyboard`. Questions in that output are answered through the one
 * `answer` callback, partly from the given traits and partly by the emulator itself. A handler
 * that returns true ends the handling of a sequence; one that returns false passes it on to the
 * emulator's own.
 */
import { Unicode11Addon } from '@xterm/addon-unicode11';
import headless, { type Terminal } from '@xterm/headless';
import { KeyboardFlags } from './keyboardFlags.ts';
import { PrivateModes } from './privateModes.ts';
import type { TerminalTraits } from './terminalTraits.ts';

export interface Emulator {
  screen: Terminal;
  modes: PrivateModes;
  keyboard: KeyboardFlags;
}

/** A terminal without a window that also keeps what the program switched, and answers its questions. */
export function createEmulator(
  size: { columns: number; rows: number },
  traits: TerminalTraits,
  answer: (text: string) => void,
): Emulator {
  const screen = new headless.Terminal({
    cols: size.columns,
    rows: size.rows,
    scrollback: 10_000,
    allowProposedApi: true,
    // Without these not even our own handler sees the questions.
    windowOptions: { getWinSizePixels: true, getCellSizePixels: true, getWinSizeChars: true },
  });
  // By itself it counts every emoji as one cell, as no terminal has done for years.
  screen.loadAddon(new Unicode11Addon());
  // Loading the addon only registers its widths; they apply from here on.
  screen.unicode.activeVersion = '11';
  const modes = new PrivateModes();
  // Asks for the active screen at each use, so that the flags follow the program into the
  // alternate screen and back.
  const keyboard = new KeyboardFlags(() => screen.buffer.active.type);
  watchModes(screen, modes);
  // Without this trait the question about the flags gets no answer from here, which tells a
  // program that the protocol is missing.
  if (traits.keyboardProtocol) speakKeyboardProtocol(screen, keyboard, answer);
  answerQuestions(screen, traits, answer);
  // The emulator knows the remaining answers itself, such as the position of the cursor.
  screen.onData(answer);
  return { screen, modes, keyboard };
}

/**
 * Parts joined by colons arrive as a nested array, which is why the handlers flatten them.
 */
type Parameters = (number | number[])[];

function watchModes({ parser }: Terminal, modes: PrivateModes): void {
  const set = (on: boolean) => (parameters: Parameters) => {
    // One sequence can switch several modes: `CSI ? 1049 ; 2004 h` gives 1049 and 2004, both on.
    // Returning false lets the emulator switch them too.
    modes.set(parameters.flat(), on);
    return false;
  };
  parser.registerCsiHandler({ prefix: '?', final: 'h' }, set(true));
  parser.registerCsiHandler({ prefix: '?', final: 'l' }, set(false));
  parser.registerEscHandler({ final: 'c' }, () => {
    modes.reset();
    return false;
  });
}

function speakKeyboardProtocol(
  { parser }: Terminal,
  keyboard: KeyboardFlags,
  answer: (text: string) => void,
): void {
  const on = (prefix: string, act: (first: number, second: number) => void) =>
    parser.registerCsiHandler({ prefix, final: 'u' }, parameters => {
      const [first = 0, second = 0] = parameters.flat();
      act(first, second);
      return true;
    });
  on('?', () => answer(`\x1b[?${keyboard.current}u`));
  on('>', flags => keyboard.push(flags));
  // A missing number arrives as 0 and means 1 here: `CSI < u` pops one entry, and `CSI = 5 u`
  // replaces the flags with 5.
  on('<', count => keyboard.pop(count || 1));
  on('=', (flags, mode) => keyboard.set(flags, mode || 1));
}

function answerQuestions(
  screen: Terminal,
  { foreground, background, deviceAttributes, name, cellSize }: TerminalTraits,
  answer: (text: string) => void,
): void {
  const { parser } = screen;
  // A trait that is not set leaves the question unanswered but still handled, so the emulator does
  // not reply with an identity of its own.
  const reply = (text: string | null | undefined) => {
    if (text) answer(text);
    return true;
  };
  for (const [code, colour] of [
    [10, foreground],
    [11, background],
  ] as const) {
    // Only `?` is a question; anything else sets the colour and is left to the emulator.
    parser.registerOscHandler(code, question =>
      question === '?' ? reply(colour && `\x1b]${code};${toDeviceColour(colour)}\x1b\\`) : false,
    );
  }
  parser.registerCsiHandler({ final: 'c' }, () =>
    reply(deviceAttributes && `\x1b[${deviceAttributes}c`),
  );
  parser.registerCsiHandler({ prefix: '>', final: 'q' }, () =>
    reply(name && `\x1bP>|${name}\x1b\\`),
  );
  parser.registerCsiHandler({ final: 't' }, ([question]) => {
    const { cols, rows } = screen;
    // The size in characters needs no trait, unlike the two sizes in pixels below.
    if (question === 18) return reply(`\x1b[8;${rows};${cols}t`);
    if (question !== 14 && question !== 16) return false;
    if (!cellSize) return true;
    const { width, height } = cellSize;
    // Height comes before width: 80 columns and 24 rows of cells 10 wide and 20 high give
    // `4;480;800` for the window and `6;20;10` for a cell.
    return reply(
      question === 14 ? `\x1b[4;${rows * height};${cols * width}t` : `\x1b[6;${height};${width}t`,
    );
  });
}

/** `#0a0b0c` as `rgb:0a0a/0b0b/0c0c`. */
function toDeviceColour(colour: string): string {
  // Expects six digits after the `#`; doubling each pair widens a channel from 8 to 16 bits, so
  // `ff` becomes the full `ffff`.
  const parts = colour.slice(1).match(/../g) ?? [];
  return `rgb:${parts.map(part => part + part).join('/')}`;
}
