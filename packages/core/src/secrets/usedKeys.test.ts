import { expect, test } from 'vitest';
import { coverUsedKeys, hideUsedKeys, hideUsedKeysIn, rememberUsedKeys } from './usedKeys.ts';

const KEY = 'a-key-of-some-length';
rememberUsedKeys(KEY, 'ollama', undefined, '');

test('a key is taken out wherever it stands, a word that serves as one is not', () => {
  expect(hideUsedKeys(`a ${KEY}, b ${KEY}`)).toBe('a [redacted], b [redacted]');
  expect(hideUsedKeys('ollama runs here')).toBe('ollama runs here');
  expect(coverUsedKeys(`|${KEY}|`)).toBe(`|${'[redacted]'.padEnd(KEY.length)}|`);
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
