/*
 * Reads line windows from real files in a temporary folder, both through full decoding and through
 * the streaming reader. Each content goes into the same file, so the tests rely on running one
 * after another. The streaming tests go from window to window by the byte cursor that a read
 * returns, until it is undefined.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { readLargeUtf8Range } from './largeTextReader.ts';
import { readTextRange, truncateUtf8 } from './textRange.ts';

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'tarn-range-'));
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

function write(content: string | Buffer): string {
  const file = path.join(folder, 'file');
  writeFileSync(file, content);
  return file;
}

// The final LF makes a third, empty line. Offsets are clamped to 0 to 3, so 9 gives nothing and -3
// starts at a; a limit below 0 counts as 0. Only the byte limit sets truncatedByBytes.
test.each([
  [{ offset: 1, limit: 1 }, 'b', false],
  [{ offset: 9 }, '', false],
  [{ offset: -3, limit: 2 }, 'a\nb', false],
  [{ limit: -1 }, '', false],
  [{ maxOutputBytes: 0 }, '', true],
])('a window %j of three lines is %j', async (window, content, truncatedByBytes) => {
  const read = await readTextRange({ path: write('a\nb\n'), ...window });
  expect(read).toMatchObject({
    content,
    truncatedByBytes,
    originalLineCount: 3,
    originalLineCountExact: true,
  });
});

test('a byte limit splits no character', () => {
  // The characters take 1, 2 and 3 bytes. At 5 the cut would fall on the last byte of the third,
  // so it moves back to 3.
  expect(truncateUtf8('aé€', 5)).toEqual({ content: 'aé', truncated: true });
  expect(truncateUtf8('aé€', 6)).toEqual({ content: 'aé€', truncated: false });
});

describe('files too large to be held', () => {
  const lines = Array.from(
    { length: 60_000 },
    (_, index) => `line ${index} ${'é'.repeat(index % 40)}`,
  );
  // About 3 MB, too small for readTextRange to stream by itself, so the large reader is called
  // directly.
  const text = `${lines.join('\n')}\n`;
  const read = (more: object) => {
    const file = write(text);
    const limits = { maxBytes: Number.POSITIVE_INFINITY, maxScanBytes: Number.POSITIVE_INFINITY };
    return readLargeUtf8Range({ path: file, size: Buffer.byteLength(text), ...limits, ...more });
  };

  test('a window far inside, and on from its cursor to the end', async () => {
    const first = await read({ offset: 40_000, limit: 3 });
    expect(first.content).toBe(lines.slice(40_000, 40_003).join('\n'));
    expect(first.originalLineCountExact).toBe(false);
    const rest = await read({ startByte: first.nextByteOffset });
    expect(rest.content).toBe(`${lines.slice(40_003).join('\n')}\n`);
    expect(rest.nextByteOffset).toBeUndefined();
  });

  test('byte limits end at a line, and reading on misses nothing', async () => {
    let all = '';
    let startByte: number | undefined = 0;
    while (startByte !== undefined) {
      const piece = await read({ startByte, maxBytes: 300_000 });
      // A piece that stops early comes without the LF behind its last line; the last piece keeps
      // its own.
      all += piece.content + (piece.nextByteOffset === undefined ? '' : '\n');
      startByte = piece.nextByteOffset;
    }
    expect(all === text).toBe(true);
  });

  test('a window that lies too deep, other encodings and broken text are refused', async () => {
    await expect(read({ offset: 59_000, maxScanBytes: 600_000 })).rejects.toThrow(
      'more than 600000 bytes',
    );
    // With a scan limit of 10, even these files of 18 and 9,002 bytes are streamed instead of
    // being decoded whole.
    const readBytes = (bytes: Buffer) => readTextRange({ path: write(bytes), maxScanBytes: 10 });
    await expect(readBytes(Buffer.from('\ufeffabcdefgh', 'utf16le'))).rejects.toThrow(
      'detected utf-16le',
    );
    const broken = Buffer.concat([Buffer.alloc(9_000, 'a'), Buffer.from([0xff, 0x61])]);
    await expect(readBytes(broken)).rejects.toThrow('invalid UTF-8 byte sequence');
  });
});
