/*
 * Feeds escape sequences to a real headless emulator and checks what comes back as plain text and
 * as styled tokens. The colour conversion is checked on its own, with numbers instead of a
 * terminal.
 */
import type { Terminal } from '@xterm/headless';
import { expect, test } from 'vitest';
import {
  convertColorToHex,
  loadXtermHeadless,
  renderTerminalView,
  serializeTerminalToText,
} from './terminalText.ts';

async function show(text: string): Promise<Terminal> {
  const HeadlessTerminal = await loadXtermHeadless();
  const terminal = new HeadlessTerminal({ cols: 10, rows: 3, allowProposedApi: true });
  // The emulator takes text in asynchronously. Without waiting for its callback the buffer would
  // be read too early.
  await new Promise<void>(resolve => terminal.write(text, resolve));
  return terminal;
}

test('lines that the width has broken are whole again', async () => {
  // Ten columns cut the long line into `a line of `, `words that` and ` is long`, so the blank at
  // the end of the first row has to survive.
  const terminal = await show('short  \r\na line of words that is long\r\n\r\n');
  expect(serializeTerminalToText(terminal)).toBe('short\na line of words that is long');
});

test('colours and wide characters arrive as they look', async () => {
  const terminal = await show('\x1b[1;31mred\x1b[0m 漢\x1b[48;2;1;2;255mx\x1b[0m\r\n');
  const plain = { bold: false, italic: false, underline: false, dim: false, inverse: false };
  expect(renderTerminalView(terminal, true)).toEqual([
    [
      { ...plain, text: 'red', bold: true, fg: '#cd0000', bg: '' },
      { ...plain, text: ' 漢', fg: '', bg: '' },
      { ...plain, text: 'x', fg: '', bg: '#0102ff' },
    ],
  ]);
  expect(renderTerminalView(terminal, false)).toBe('red 漢x');
});

test.each([
  [0x0a0bff, 'rgb', '#0a0bff'],
  [196, 'palette', '#ff0000'],
  [232, 'palette', '#080808'],
  [300, 'palette', 'own'],
  [5, 'default', 'own'],
] as const)('colour %d of mode %s is %s', (color, mode, hex) => {
  expect(convertColorToHex(color, mode, 'own')).toBe(hex);
});
