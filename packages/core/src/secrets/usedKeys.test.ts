import { expect, test } from 'vitest';
import {
  coverUsedKeys,
  hideBegunKeys,
  hideUsedKeys,
  hideUsedKeysIn,
  maySearchTellKey,
  rememberUsedKeys,
} from './usedKeys.ts';

const KEY = 'a-key-of-some-length';
rememberUsedKeys(KEY, 'ollama', undefined, '');

test('a key is taken out wherever it stands, a word that serves as one is not', () => {
  expect(hideUsedKeys(`a ${KEY}, b ${KEY}`)).toBe('a [redacted], b [redacted]');
  expect(hideUsedKeys('ollama runs here')).toBe('ollama runs here');
  expect(coverUsedKeys(`|${KEY}|`)).toBe(`|${'[redacted]'.padEnd(KEY.length)}|`);
});

test('of a key that was cut no more stays than many keys have in common', () => {
  const cut = [KEY.slice(0, -1), KEY.slice(0, 16), KEY.slice(0, 15)].join('\n');
  expect(hideBegunKeys(`${KEY}|${cut}|b`)).toBe(
    '[redacted]|[redacted]\n[redacted]\na-key-of-some-l|b',
  );
});

test('a value is copied only where it holds a key', () => {
  const date = new Date();
  const value = { parts: [{ text: `=${KEY}` }, { text: 'b' }], date, more: { list: [1, null] } };
  const hidden = hideUsedKeysIn(value);
  expect(hidden).toEqual({ ...value, parts: [{ text: '=[redacted]' }, { text: 'b' }] });
  expect(value.parts[0]?.text).toBe(`=${KEY}`);
  expect(hidden.more).toBe(value.more);
  expect(hideUsedKeysIn(value.more)).toBe(value.more);
});

test.each([
  JSON.stringify,
  (key: string) => JSON.stringify(JSON.stringify({ key })),
  (key: string) => JSON.stringify(key).replaceAll('/', '\\/').replaceAll('&', '\\u0026'),
  encodeURIComponent,
  (key: string) => new URLSearchParams({ key }).toString(),
  (key: string) => key.replaceAll('&', '&amp;').replaceAll('"', '&quot;'),
  (key: string) => key.replace(/\W/g, '\\$&'),
  ...['', 'a:', 'bob:', 'user:'].map(name => (key: string) => btoa(name + key)),
  // A wrong character set: `\x81f` becomes one character, and behind a byte-order mark each pair does.
  (key: string) => `乫${key.slice(1)}`,
  ...['', 'a'].map(before => (key: string) => Buffer.from(before + key).toString('utf16le')),
])('a key is found in the form that programs give it: %s', write => {
  rememberUsedKeys('f1/"x\\y&=Middle4711+end');
  const text = write('f1/"x\\y&=Middle4711+end');
  const hidden = hideUsedKeys(text);
  expect(hidden).toContain('[redacted]');
  expect(hidden).not.toContain('Middle');
  expect(hidden.length).toBeLessThan(40);
});

test('a text full of signs that may be escapes takes no time', () => {
  rememberUsedKeys(`${'\\'.repeat(20)}a`, `${'/%'.repeat(10)}a`);
  const text = '\\'.repeat(100_000) + '%25'.repeat(100_000) + '&amp;'.repeat(50_000);
  const start = performance.now();
  hideUsedKeys(text);
  expect(performance.now() - start).toBeLessThan(5_000);
});

test('each line of a private key is one, and what says that it is one stays', () => {
  const lines = ['MIICdwIBADANBgkqhkiG9w0BAQEF', 'xdgMuk3mNWJcQ0fbbpJS1rZF2wO8'];
  const head = '-----BEGIN PRIVATE KEY-----';
  rememberUsedKeys([head, ...lines, ''].join('\n'));
  expect(hideUsedKeys([...lines, head].join(' '))).toBe(`[redacted] [redacted] ${head}`);
  expect(hideBegunKeys(head)).toBe(head);
});

test('whoever asks whether a text is in a key soon gets the same answer for all texts', () => {
  const key = 'zz1yy2xx3ww4vv5uu6';
  rememberUsedKeys(key);
  const alphabet = [...'0123456789abcdefghijklmnopqrstuvwxyz'];
  let found = 'zz';
  for (const _ of key) found += alphabet.find(sign => maySearchTellKey(found + sign)) ?? '';
  expect(found).not.toContain(key.slice(0, 9));
  expect(maySearchTellKey('path')).toBe(true);
});
