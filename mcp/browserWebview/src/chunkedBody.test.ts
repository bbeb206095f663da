/*
 * Checks how chunked bodies are decoded, including size extensions, a trailer, multi-byte text,
 * and input that is cut off or malformed.
 */
import { expect, test } from 'vitest';
import { dechunk } from './chunkedBody.ts';

test.each([
  ['4\r\nWiki\r\n5\r\npedia\r\n0\r\n\r\n', 'Wikipedia'],
  ['4;name=value\r\nWiki\r\n0\r\nTrailer: x\r\n\r\n', 'Wiki'],
  ['6\r\n商店\r\n0\r\n\r\n', '商店'],
  ['4\r\nWiki\r\n5', 'Wiki'],
  ['4\r\nWiki\r\nrubbish\r\n', 'Wiki'],
  ['', ''],
])('%j -> %s', (raw, plain) => {
  expect(dechunk(Buffer.from(raw)).toString()).toBe(plain);
});
