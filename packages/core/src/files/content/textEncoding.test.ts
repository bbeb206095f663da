/*
 * Checks on real files that text goes through the file service and back without loss, and that a
 * write which can't succeed leaves the old bytes in place. Each test works in a temporary folder
 * of its own, so names like `text` can be used again. The last tests call the detection of marks,
 * of a file's encoding and of the system's encoding directly, the latter with made-up command
 * output.
 */
import {
  chmodSync,
  linkSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import iconv from 'iconv-lite';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { StandardFileSystemService } from '../fileSystemService.ts';
import { decodeUTF32, detectBOM } from './byteOrderMarks.ts';
import { detectFileEncoding } from './encodingDetection.ts';
import { getSystemEncoding } from './systemEncoding.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'tarn-text-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const files = new StandardFileSystemService();
const chinese = '这是一个用于测试的中文文本文件。\n它包含若干行文字，检测程序能够识别它的编码。\n';
/**
 * In windows-1252 each of these letters takes one byte, `ü` being 0xfc, while UTF-8 needs two for
 * it. So the same text serves for both encodings.
 */
const german = 'Grüße aus Köln. Die Straße ist schön, aber müde Füße stören.\n';

describe('a file that is read and written back keeps its bytes', () => {
  // Only the fields named in a row are compared. Mixed line ends must count as `lf`, which leaves
  // the text alone: as `crlf`, `a\r\nb\nc` would come back one byte longer.
  test.each<[string, Buffer, object]>([
    ['plain', Buffer.from('a\nb'), { encoding: 'utf-8', bom: false, lineEnding: 'lf' }],
    ['CR LF', Buffer.from('a\r\nb\r\n'), { lineEnding: 'crlf' }],
    ['mixed line ends', Buffer.from('a\r\nb\nc'), { lineEnding: 'lf' }],
    ['CR LF that was converted twice', Buffer.from('a\r\r\nb\r\r\n'), { lineEnding: 'lf' }],
    ['UTF-8 with mark', Buffer.from('\ufeffa'), { encoding: 'utf-8', bom: true }],
    ['UTF-8 with two marks', Buffer.from('\ufeff\ufeffa'), { encoding: 'utf-8', bom: true }],
    ['UTF-16 LE with two marks', Buffer.from('\ufeff\ufeffa', 'utf16le'), { bom: true }],
    ['UTF-16 LE', Buffer.from('\ufeffaä\n', 'utf16le'), { encoding: 'utf-16le', bom: true }],
    ['UTF-16 BE', Buffer.from('\ufeffaä\n', 'utf16le').swap16(), { encoding: 'utf-16be' }],
    ['UTF-32 LE', iconv.encode('\ufeffaä😀', 'utf-32le'), { encoding: 'utf-32le' }],
    ['GBK', iconv.encode(chinese, 'gbk'), { encoding: 'gb18030', bom: false }],
    ['Western', iconv.encode(german, 'windows-1252'), { encoding: 'windows-1252' }],
  ])('%s', async (_case, bytes, meta) => {
    const file = path.join(folder, 'text');
    writeFileSync(file, bytes);
    const read = await files.readTextFile({ path: file });
    expect(read._meta).toMatchObject(meta);
    await files.writeTextFile({ path: file, content: read.content, _meta: read._meta });
    expect(readFileSync(file)).toEqual(bytes);
  });
});

test('one stray byte in UTF-8 costs one character, and not all that are no ASCII', async () => {
  const file = path.join(folder, 'text');
  // 0xff occurs nowhere in UTF-8. 0xe9 would begin a character of three bytes, but the line feed
  // behind it can't continue one, so it must survive as a line feed.
  for (const stray of [0xff, 0xe9]) {
    writeFileSync(file, Buffer.concat([Buffer.from(german), Buffer.from([stray, 0x0a])]));
    const { content } = await files.readTextFile({ path: file });
    expect(content).toBe(`${german}\ufffd\n`);
  }
});

test('characters that the encoding lacks fail the write, and the file is as it was', async () => {
  const file = path.join(folder, 'text');
  const bytes = iconv.encode(german, 'windows-1252');
  writeFileSync(file, bytes);
  const write = files.writeTextFile({
    path: file,
    content: `${german}😀`,
    _meta: { encoding: 'windows-1252' },
  });
  // The emoji doesn't come back when the encoded bytes are decoded again, and the error for that
  // names the encoding.
  await expect(write).rejects.toThrow('windows-1252');
  expect(readFileSync(file)).toEqual(bytes);
});

test('a file with several names has the new text under each of them', async () => {
  const file = path.join(folder, 'text');
  const other = path.join(folder, 'other');
  // Longer than the new text, so that a rest of it would show. Replacing the file by another one
  // would leave the second name with the old text.
  writeFileSync(file, 'the old text');
  linkSync(file, other);
  await files.writeTextFile({ path: file, content: 'new' });
  expect(readFileSync(other, 'utf8')).toBe('new');
});

test('a link stays a link and its target keeps its mode; batch files always get CR LF', async () => {
  const target = path.join(folder, 'run.cmd');
  const link = path.join(folder, 'link.cmd');
  // The umask takes bits away from this mode; the common 022 leaves 0o750 as it is.
  writeFileSync(target, 'old', { mode: 0o750 });
  symlinkSync(target, link);
  // One line end of each kind: the bare line feed gets its CR, and the CR LF must not get a second
  // one.
  await files.writeTextFile({ path: link, content: 'a\nb\r\n' });
  expect(readFileSync(target, 'utf8')).toBe('a\r\nb\r\n');
  expect(statSync(target).mode & 0o777).toBe(0o750);
  await files.writeTextFile({ path: path.join(folder, 'new/deep.txt'), content: 'x' });
  expect(readFileSync(path.join(folder, 'new/deep.txt'), 'utf8')).toBe('x');
});

// Nothing is protected from root.
test.skipIf(process.getuid?.() === 0)(
  'a protected file is not replaced, and a file in a protected folder is written all the same',
  async () => {
    const file = path.join(folder, 'text');
    writeFileSync(file, 'old', { mode: 0o444 });
    await expect(files.writeTextFile({ path: file, content: 'new' })).rejects.toThrow('EACCES');
    expect(readFileSync(file, 'utf8')).toBe('old');
    chmodSync(file, 0o644);
    // The file may be written again, but its folder takes no new names, so a temporary file beside
    // it is no way to write here.
    chmodSync(folder, 0o555);
    await files.writeTextFile({ path: file, content: 'new' });
    const other = path.join(folder, 'other');
    // The error must name the path that was asked for.
    await expect(files.writeTextFile({ path: other, content: 'new' })).rejects.toThrow(
      `'${other}'`,
    );
    // Without this right the cleanup after the test couldn't delete what is in the folder.
    chmodSync(folder, 0o755);
    expect(readFileSync(file, 'utf8')).toBe('new');
  },
);

test('marks are told apart by all their bytes', () => {
  const encodingOf = (...bytes: number[]) => detectBOM(Uint8Array.from(bytes))?.encoding;
  // The mark of UTF-16 LE is also the beginning of the one of UTF-32 LE; only two zero bytes
  // behind it make the difference.
  expect(encodingOf(0xff, 0xfe, 0)).toBe('utf16le');
  expect(encodingOf(0xff, 0xfe, 0, 0)).toBe('utf32le');
  // The second unit is 0x110000, one more than the highest code point, and becomes the replacement
  // character. The single byte left over gives nothing.
  expect(decodeUTF32(Uint8Array.from([0x61, 0, 0, 0, 0, 0, 0x11, 0, 9]), true)).toBe('a\ufffd');
});

test('a sample that ends inside a character is still UTF-8', async () => {
  const file = path.join(folder, 'long');
  // The `a` shifts each `é` to an odd position, so a sample with an even number of bytes ends
  // between the two bytes of one.
  writeFileSync(file, `a${'é'.repeat(8_000)}`);
  expect(await detectFileEncoding(file)).toBe('utf-8');
  expect(await detectFileEncoding(path.join(folder, 'missing'))).toBe('utf-8');
});

// `LC_ALL` wins over `LANG`, and a name from `locale` keeps its dot. Code page 28591 isn't in the
// table, and `nothing` has no number to find: both give `undefined`.
test.each<[NodeJS.ProcessEnv, NodeJS.Platform, string, string | undefined]>([
  [{ LANG: 'C' }, 'linux', '', 'c'],
  [{ LANG: 'x', LC_ALL: 'de_DE.UTF-8@euro' }, 'linux', '', 'utf-8@euro'],
  [{}, 'linux', 'ISO-8859-1\n', 'iso-8859-1'],
  [{}, 'linux', 'ANSI_X3.4-1968\n', 'ansi_x3.4-1968'],
  [{}, 'win32', 'Aktive Codepage: 65001.\r\n', 'utf-8'],
  [{}, 'win32', 'Active code page: 28591', undefined],
  [{}, 'win32', 'nothing', undefined],
])('%j on %s with %j writes %s', (env, platform, output, encoding) => {
  expect(getSystemEncoding(env, platform, () => output)).toBe(encoding);
});
