import { sanitizeTerminalText } from '@tarn-code/core/utils/text/sanitizeText';
import { describe, expect, test } from 'vitest';
import { sanitizeArt, sanitizeSingleLine } from '../ui/components/header/customBanner.ts';
import { sanitizeOscPayload } from '../ui/terminal/osc.ts';
import { sanitizeWindowTitle } from '../ui/terminal/windowTitle.ts';
import {
  escapeAnsiCtrlCodes,
  escapeControlChar,
  sanitizeSensitiveText,
  stripUnsafeCharacters,
} from './textSanitising.ts';

const HOSTILE_TEXTS = [
  '\x1b]0;title\x07',
  '\x1b]2;title\x1b\\',
  '\x1b]52;c;ZXZpbA==\x07',
  '\x1b]52;c;never ended',
  '\x1b[2J\x1b[1;1H',
  '\x1b[?1049h',
  '\x1b_Gf=100;AAAA\x1b\\',
  '\x1bP+q544e\x1b\\',
  '\x1bc\x1b',
  '\x1b\x1b[\x1b]',
  '\x9b31m\x9d0;title\x9c\x90q\x9c\x9fx\x9c',
  '\x85\x9b',
];

describe.each([
  ['stripUnsafeCharacters', stripUnsafeCharacters],
  ['sanitizeTerminalText', sanitizeTerminalText],
  ['escapeAnsiCtrlCodes', (text: string) => escapeAnsiCtrlCodes(text)],
  ['sanitizeWindowTitle', sanitizeWindowTitle],
  ['sanitizeOscPayload', sanitizeOscPayload],
  ['sanitizeArt', sanitizeArt],
  ['sanitizeSingleLine', (text: string) => sanitizeSingleLine(text, 100, 'test') ?? ''],
])('%s', (_name, prepare) => {
  test.each(HOSTILE_TEXTS)('disarms %j', text => {
    const shown = prepare(`before ${text} after`);
    expect(shown).not.toMatch(/[\x1b\x80-\x9f]/);
    expect(shown).toMatch(/^before/);
  });
});

test('tabs, line breaks and DEL stay', () => {
  expect(stripUnsafeCharacters('a\tb\r\nc\x7fd\x07\0\x9b')).toBe('a\tb\r\nc\x7fd');
});

test('sequences inside of a value are made visible, and the rest is not copied', () => {
  const untouched = { deep: ['text'] };
  const image = { mimeType: 'IMAGE/PNG', data: '\x1b[1m' };
  const value = [untouched, image, { text: '\x1b[1m"' }, 5, null];
  const escaped = escapeAnsiCtrlCodes(value);
  expect(escaped).toEqual([untouched, image, { text: '\\u001b[1m"' }, 5, null]);
  expect(escaped[0]).toBe(untouched);
  expect(value[2]).toEqual({ text: '\x1b[1m"' });
  expect(escapeAnsiCtrlCodes(untouched)).toBe(untouched);
});

test.each([
  ['Authorization: Bearer abc.def-1', 'Authorization: Bearer [redacted]'],
  ['curl -H "bearer xyz" a', 'curl -H "bearer [redacted]" a'],
  ['API_KEY=sk-123 run', 'API_KEY=[redacted] run'],
  ['{"client_secret": "a b", "x": 1}', '{"client_secret": [redacted], "x": 1}'],
  ['password: hunter2', 'password: [redacted]'],
  [
    `TOKEN_${'A'.repeat(120)}=x token: "y" z`,
    `TOKEN_${'A'.repeat(120)}=[redacted] token: [redacted] z`,
  ],
  ['https://me:pw@host.example/a', 'https://[redacted]@host.example/a'],
  ['-----BEGIN RSA PRIVATE KEY-----\nab\n-----END RSA PRIVATE KEY-----!', '[redacted]!'],
  ['monkey=1 https://host.example/@me', 'monkey=1 https://host.example/@me'],
])('%j is shown as %j', (text, masked) => {
  expect(sanitizeSensitiveText(text)).toBe(masked);
});

test('a long text is cut', () => {
  expect(sanitizeSensitiveText('x'.repeat(201))).toBe(`${'x'.repeat(197)}...`);
  expect(sanitizeSensitiveText('abcdef', 3)).toBe('abc');
});

test.each([
  ['\b', '\\b'],
  ['\r', '\\r'],
  ['\0', '\\u0000'],
  ['\x0b', '\\u000b'],
])('%j is written as %s', (character, written) => {
  expect(escapeControlChar(character)).toBe(written);
});
