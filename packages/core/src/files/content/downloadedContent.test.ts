/*
 * Checks how downloads are recognised, named, measured and stored. Three tables feed single
 * functions with headers or numbers; the last test writes into a temporary folder of its own and
 * removes it at the end.
 */
import { mkdtempSync, readdirSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import {
  filenameFromContentDisposition,
  formatByteSize,
  isBinaryContentType,
  persistBinaryContent,
} from './downloadedContent.ts';

// The endings `+json` and `+xml` count before the group, so an SVG is text although it is an
// image.
test.each([
  ['text/html; charset=utf-8', false],
  ['application/ld+json', false],
  ['image/svg+xml', false],
  ['application/javascript', false],
  [undefined, false],
  ['font/woff2', true],
  [' Application/PDF ; x', true],
  ['application/vnd.openxmlformats-officedocument.wordprocessingml.document', true],
])('%j is binary: %s', (type, isBinary) => {
  expect(isBinaryContentType(type)).toBe(isBinary);
});

// The extended name wins even when it comes second, and `50%.pdf`, which can't be percent-decoded,
// stays as it is.
test.each([
  [`attachment; filename="a b.pdf"`, 'a b.pdf'],
  [`attachment; filename=plain.zip; size=3`, 'plain.zip'],
  [`attachment; filename="x"; FileName*=UTF-8'de'%C3%A4.pdf`, 'ä.pdf'],
  [`attachment; filename*=UTF-8''50%.pdf`, '50%.pdf'],
  ['inline', undefined],
])('%s names %s', (header, name) => {
  expect(filenameFromContentDisposition(header)).toBe(name);
});

// 1048575 bytes are just under 1024 KB, so the unit stays KB and rounding gives 1024.
test.each([
  [1023, '1023 bytes'],
  [1024, '1KB'],
  [1536, '1.5KB'],
  [1048575, '1024KB'],
  [3 * 1024 ** 3, '3GB'],
])('%i bytes read %s', (bytes, text) => {
  expect(formatByteSize(bytes)).toBe(text);
});

test('a download stays in its folder, is private and replaces nothing', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'tarn-download-'));
  // The extension isn't plain letters and digits, so `bin` takes its place.
  const save = () => persistBinaryContent(Buffer.from('x'), './../../x', folder, 'a');
  expect(await save()).toEqual({ filepath: path.join(folder, 'a.bin'), size: 1, ext: 'bin' });
  // The same id leads to the same path, and the second write is refused.
  expect(await save()).toEqual({ error: expect.stringContaining('EEXIST') });
  expect(readdirSync(folder)).toEqual(['a.bin']);
  expect(statSync(path.join(folder, 'a.bin')).mode & 0o777).toBe(0o600);
  rmSync(folder, { recursive: true });
});
