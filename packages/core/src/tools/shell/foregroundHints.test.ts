import { expect, test } from 'vitest';
import {
  appendForegroundTimeoutWarning,
  foregroundTimeoutWarningDelayFor,
  getSleepSequentialSeparator,
  parseSleepDurationToSeconds,
  startsWithLongSleep,
} from './foregroundHints.ts';

test.each([
  ['1.5m', 90],
  ['250ms', 0.25],
  ['.5', 0.5],
  ['5S', 5],
  ['1d', 86_400],
  ['1.2.3', undefined],
  ['m', undefined],
  ['.', undefined],
  ['10x', undefined],
])('sleep %s lasts %s seconds', (word, seconds) => {
  expect(parseSleepDurationToSeconds(word)).toBe(seconds);
});

test.each([
  ['  && make', ' make'],
  ['|| x', ' x'],
  ['; x', ' x'],
  ['\nx', 'x'],
  ['  ', ''],
  [' | cat', undefined],
  [' &', undefined],
])('behind a sleep, %j leaves %j', (text, rest) => {
  expect(getSleepSequentialSeparator(text)).toBe(rest);
});

test.each([
  ['sleep 30', true],
  ['sleep 1m; ls', true],
  ['sleep 29 && ls', false],
  ['sleep 60 | cat', false],
  ['make && sleep 60', false],
])('%s keeps the agent waiting: %s', (command, isLong) => {
  expect(startsWithLongSleep(command)).toBe(isLong);
});

test.each([
  [10_000, 0, undefined],
  [60_000, 60_000, undefined],
  [60_000, 55_000, 0],
  [60_000, 0, 50_000],
  [0, 0, undefined],
])('of %d ms, after %d, the warning comes in %s', (timeout, elapsed, delay) => {
  expect(foregroundTimeoutWarningDelayFor(timeout, elapsed)).toBe(delay);
});

test('the warning stands apart from the output', () => {
  expect(appendForegroundTimeoutWarning('out')).toMatch(/^out\n\nTime is almost up/);
  expect(appendForegroundTimeoutWarning('')).toMatch(/^Time is almost up/);
  expect(appendForegroundTimeoutWarning([[]])).toEqual([
    [],
    [expect.objectContaining({ bold: true, fg: '#ff5555', bg: '' })],
  ]);
});
