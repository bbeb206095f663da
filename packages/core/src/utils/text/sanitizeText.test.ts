import { getCpuTime } from '@tarn-code/testkit/conditions/cpuTime';
import { describe, expect, test } from 'vitest';
import {
  sanitizeLine,
  sanitizeLogText,
  sanitizeMultilineForDisplay,
  sanitizeTerminalText,
  stripAnsiAndControl,
  stripHtmlComments,
  stripTerminalControlSequences,
} from './sanitizeText.ts';

describe('terminal sequences', () => {
  test.each([
    ['colour', 'a\x1b[1;31mb\x1b[0mc', 'abc'],
    ['8-bit introducer', 'a\x9b31mb', 'ab'],
    ['link', '\x1b]8;;http://x\x1b\\text\x1b]8;;\x07', 'text'],
    ['picture over several lines', 'a\x1bPq#0\n#1\x1b\\b', 'ab'],
    ['private strings', 'a\x1b_x\x1b\\b\x1b^y\x1b\\c\x9fz\x9cd', 'abcd'],
    ['character set and reset', 'a\x1b(Bb\x1bcc', 'abc'],
    ['cut-off colour', 'abc\x1b[3', 'abc'],
    ['cut-off title', 'abc\x1b]0;title', 'abc'],
    ['lone escape', 'abc\x1b', 'abc'],
    // Otherwise one stray introducer would hide a command from the person who approves it.
    ['title that never ends', '\x1b]0;title\nrm -rf /', '\nrm -rf /'],
    ['sequence inside a sequence', '\x1b\x1b[31m[31mx', '[31mx'],
  ])('%s', (_, text, clean) => {
    expect(stripTerminalControlSequences(text)).toBe(clean);
  });

  test('thousands of unfinished strings take no time', () => {
    const start = getCpuTime();
    stripTerminalControlSequences(`${'\x1b]'.repeat(100_000)}${'\x1b]a\n'.repeat(100_000)}`);
    expect(getCpuTime() - start).toBeLessThan(1000);
  });
});

test('each function takes out a little more', () => {
  const family = '👨‍👩‍👧';
  const text = `a\tb\x07\r\n\u202e${family}  \x1b[1mc\u200b `;
  expect(stripAnsiAndControl(text)).toBe(`a\tb\n\u202e${family}  c\u200b `);
  expect(sanitizeTerminalText(text)).toBe(`a\tb\n${family}  c\u200b `);
  expect(sanitizeMultilineForDisplay(text)).toBe(`a    b\n${family}  c\u200b `);
  expect(sanitizeLine(text)).toBe(`a b ${family} c\u200b`);
  expect(sanitizeLogText(text, 100)).toBe('a b 👨👩👧 c');
  expect(sanitizeLogText(text, 5)).toBe('a b 👨');
});

test('comments go, unless they never end', () => {
  expect(stripHtmlComments('a<!-- x\n-->b<!---->c<!-- d')).toBe('abc<!-- d');
});
