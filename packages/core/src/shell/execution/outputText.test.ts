/*
 * Covers the limits and texts with which command output is reported: the byte limit, the notice,
 * the tail of a file, and the stripping of control characters. The tail test rewrites one file in
 * its own temporary folder, which is removed even when an expectation fails.
 */
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { rememberUsedKeys } from '../../secrets/usedKeys.ts';
import {
  appendOutputCaptureLimitNotice,
  getMaxBufferedOutputBytes,
  readOutputTail,
  stripOutputControlChars,
  truncateCommandForModel,
} from './outputText.ts';

const MB = 1024 * 1024;

// Only numbers count, so the string '1000' gets the default. Since 0.5 is rounded down to zero, it
// does too.
test.each([
  [undefined, 10 * MB],
  [0, 10 * MB],
  [-5, 10 * MB],
  ['1000', 10 * MB],
  [Number.NaN, 10 * MB],
  [0.5, 10 * MB],
  [1000.7, 1000],
  [500 * MB, 100 * MB],
])('of %s bytes asked for, %d are kept', (configured, bytes) => {
  expect(getMaxBufferedOutputBytes(configured)).toBe(bytes);
});

test('the notice names what was kept and what came', () => {
  expect(appendOutputCaptureLimitNotice('text', false, 5 * MB, MB)).toBe('text');
  expect(appendOutputCaptureLimitNotice('text', true, 5 * MB, MB)).toMatch(
    /^text\n\n\[Output exceeded the maximum captured size of 1\.0 MB; captured the first 1\.0 MB of 5\.0 MB and discarded the rest .*\.\]$/,
  );
  expect(appendOutputCaptureLimitNotice('', true, 5 * MB, MB)).toMatch(/^\[Output/);
});

test('the tail of a file begins with a whole character', () => {
  const folder = mkdtempSync(join(tmpdir(), 'tail-'));
  const file = join(folder, 'out');
  const tailOf = (content: string) => {
    writeFileSync(file, content);
    return readOutputTail(file);
  };
  try {
    expect(tailOf('')).toBeUndefined();
    expect(tailOf(' \n')).toBeUndefined();
    expect(tailOf('a\x1b\u202e\tb\n')).toEqual({ text: 'a\tb', truncated: false });
    // The file has 4,098 bytes and the tail 4,096, so the tail starts two bytes into the four-byte
    // emoji, and the two left are skipped.
    expect(tailOf(`😀${'x'.repeat(4094)}`)).toEqual({ text: 'x'.repeat(4094), truncated: true });
    // The tail begins in the middle of the key.
    rememberUsedKeys('f1f2f3f4f5f6f7f8f9f0');
    const { text } = { text: '', ...tailOf(`f1f2f3f4f5f6f7f8f9f0${'x'.repeat(4_086)}`) };
    expect(text).toMatch(/^[^f]*x+$/);
    expect(readOutputTail(folder)).toBeUndefined();
    symlinkSync(file, join(folder, 'link'));
    // Opening refuses a link where the system has O_NOFOLLOW, and that failure comes back as a
    // value.
    expect(readOutputTail(join(folder, 'link'))).toHaveProperty('error');
  } finally {
    rmSync(folder, { recursive: true });
  }
});

test('control characters go, and long commands are cut', () => {
  // DEL stays in output, yet a command loses it along with line ends.
  expect(stripOutputControlChars('a\t\r\n\x00\x1b\x7f\x85\u2066b')).toBe('a\t\r\n\x7fb');
  expect(truncateCommandForModel('a\r\nb\tc')).toEqual({ text: 'ab\tc', truncated: false });
  expect(truncateCommandForModel('x'.repeat(400)).truncated).toBe(false);
  const cut = { text: `${'x'.repeat(397)}...`, truncated: true };
  expect(truncateCommandForModel('x'.repeat(401))).toEqual(cut);
});
