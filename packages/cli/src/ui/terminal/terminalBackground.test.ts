/*
 * Plays each source that can tell a dark terminal from a light one: a variable's value, a colour
 * string, a fake `defaults` program and the terminal's own reply. The first two are plain calls;
 * the last runs over two in-memory streams, where the test itself acts as the terminal.
 */
import { PassThrough } from 'node:stream';
import { takeWritten } from '@tarn-code/testkit/conditions/takeWritten';
import { createFakePrograms } from '@tarn-code/testkit/programs/createFakePrograms';
import { expect, onTestFinished, test, vi } from 'vitest';
import {
  detectFromColorFgBg,
  detectMacOSTheme,
  detectOsc11Theme,
  parseOscRgb,
} from './terminalBackground.ts';

// Only the last field counts, and 7 or 9 to 15 mean light, so 8 is dark. An empty last field
// parses to NaN and gives undefined.
test.each([
  ['15;0', 'dark'],
  ['0;15', 'light'],
  ['0;default;7', 'light'],
  ['0;8', 'dark'],
  ['0;', undefined],
  ['default', undefined],
])('COLORFGBG %s is %s', (value, background) => {
  expect(detectFromColorFgBg(value)).toBe(background);
});

// Components scale by their own digit count: `80` is 128 of 255, while `ffff` is 65535 of 65535.
// Four digits after `#` don't split into three equal parts.
test.each([
  ['rgb:ffff/0/80', { r: 1, g: 0, b: 128 / 255 }],
  ['#fff', { r: 1, g: 1, b: 1 }],
  ['#ffff00000000', { r: 1, g: 0, b: 0 }],
  ['#ffff', undefined],
  ['rgba:ff/ff/ff/ff', undefined],
])('%s is the colour %j', (payload, color) => {
  expect(parseOscRgb(payload)).toEqual(color);
});

test.each([
  [{ stdout: 'Dark\n' }, 'dark'],
  [{ stdout: 'Light\n' }, 'light'],
  [{ stderr: 'The domain/default pair does not exist', exitCode: 1 }, 'light'],
  [{ stderr: 'broken', exitCode: 1 }, undefined],
])('macOS says %j', (behaviour, background) => {
  const programs = createFakePrograms();
  onTestFinished(programs.remove);
  programs.add('defaults', behaviour);
  vi.stubEnv('PATH', programs.path);
  expect(detectMacOSTheme('darwin')).toBe(background);
  expect(detectMacOSTheme('linux')).toBeUndefined();
  vi.unstubAllEnvs();
});

test.each([
  [['\x1b]11;rgb:ffff/ffff/ffff\x07'], 'light'],
  [['typed\x1b]11;rgb:10', '10/1010/1010\x1b', '\\'], 'dark'],
  [['\x1b]11;nonsense\x07'], undefined],
  [[], undefined],
])('the terminal answers %j', async (answers, background) => {
  const stdin = Object.assign(new PassThrough(), { isTTY: true });
  const stdout = Object.assign(new PassThrough(), { isTTY: true });
  // @ts-expect-error They lack what only real devices have.
  const detected = detectOsc11Theme(stdin, stdout);
  // The query goes out before the promise is returned, so it can be read without waiting.
  expect(takeWritten(stdout)).toBe('\x1b]11;?\x07');
  // Pieces add up until a terminator arrives, here split between two chunks. With no answers, only
  // the timeout settles the promise.
  for (const answer of answers) stdin.emit('data', Buffer.from(answer));
  expect(await detected).toBe(background);
  expect(stdin.listenerCount('data')).toBe(0);
});
