/*
 * Checks the bytes that notifications put on the terminal, and which foreign sequences are let
 * through. A recording `write` stands in for the terminal, while the environment and `isTTY` are
 * set before each test, because both change the result. The last two tables call the parser and
 * the multiplexer wrapper directly.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { parseAllowedTerminalSequences } from './allowedSequences.ts';
import { sendNotification } from './terminalNotification.ts';
import { wrapForMultiplexer } from './terminalSize.ts';

const { isTTY } = process.stdout;
beforeEach(() => {
  process.stdout.isTTY = true;
  // TMUX and STY would wrap each sequence, and the terminal's name can change how one ends, so the
  // shell that runs the tests must not leak in.
  for (const name of ['TMUX', 'STY', 'KITTY_WINDOW_ID', 'TERM_PROGRAM'])
    vi.stubEnv(name, undefined);
  vi.stubEnv('TERM', 'xterm');
});
afterEach(() => {
  process.stdout.isTTY = isTTY;
  vi.unstubAllEnvs();
});

/**
 * Both texts carry control characters. These must vanish while the printable rest stays, so
 * nothing inside can end the notification early or start a sequence of its own.
 */
const OPTIONS = { title: 'a\x07\x1b]52;c;x\x07', message: 'b;c\x1b[2J' };

// For ghostty the semicolons of the title become commas, since the first one ends the title; those
// of the message stay.
test.each([
  ['iTerm.app', 'iterm2', ['\x1b]9;a]52;c;x: b;c[2J\x07']],
  ['ghostty', 'ghostty', ['\x1b]777;notify;a]52,c,x;b;c[2J\x07']],
  ['Apple_Terminal', 'terminal_bell', ['\x07']],
  ['unknown', 'terminal_bell', ['\x07']],
] as const)('%s gets %s, and no sequence of the text', (terminal, result, written) => {
  const write = vi.fn();
  expect(sendNotification(OPTIONS, terminal, true, write)).toBe(result);
  expect(write.mock.calls.flat()).toEqual(written);
});

test('kitty gets title and text of one notification', () => {
  const write = vi.fn();
  expect(sendNotification({ message: 'done' }, 'kitty', true, write)).toBe('kitty');
  const [title = '', body = ''] = write.mock.calls.flat().map(String);
  // The id is random, so it is read from the first sequence and then demanded in both.
  const id = /i=(\d+)/.exec(title)?.[1];
  expect(title).toBe(`\x1b]99;i=${id}:d=0:p=title;Tarn Code\x07`);
  expect(body).toBe(`\x1b]99;i=${id}:d=1:p=body;done\x07`);
});

test('a notification never fails', () => {
  const fail = () => {
    throw new Error('closed');
  };
  expect(sendNotification(OPTIONS, 'kitty', true, fail)).toBe('error');
  // `fail` throws on any write, so `disabled` instead of `error` shows that nothing was written.
  expect(sendNotification(OPTIONS, 'kitty', false, fail)).toBe('disabled');
  process.stdout.isTTY = false;
  expect(sendNotification(OPTIONS, 'kitty', true, fail)).toBe('disabled');
});

// One bad part refuses the whole input: a bell alone passes, a bell followed by `a` gives null.
test.each([
  ['\x07\x1b]0;title\x07\x1b]9;done\x1b\\', ['\x07', '\x1b]0;title\x07', '\x1b]9;done\x1b\\']],
  ['\x07a', null],
  ['', null],
  ['\x1b]52;c;x\x07', null],
  ['\x1b]8;;https://a\x07', null],
  ['\x1b]0title\x07', null],
  ['\x1b]0;a\x1b[2J\x07', null],
  ['\x1b]0;a', null],
  ['\x1b]0;a\x1b', null],
])('a hook may send %j: %j', (input, tokens) => {
  expect(parseAllowedTerminalSequences(input)).toEqual(tokens);
});

// tmux needs every escape inside doubled, screen takes the sequence as it is.
test.each([
  [{ TMUX: 'x' }, '\x1bPtmux;\x1b\x1b]0;a\x07\x1b\\'],
  [{ STY: 'x' }, '\x1bP\x1b]0;a\x07\x1b\\'],
  [{}, '\x1b]0;a\x07'],
])('through the multiplexer of %j', (env, wrapped) => {
  expect(wrapForMultiplexer('\x1b]0;a\x07', env)).toBe(wrapped);
});
