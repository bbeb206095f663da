/*
 * Reads text, notebooks, images, binary data and unreadable paths through readFileContent and
 * checks what the model would see. The files lie in one folder that is made once and removed at
 * the end, so a name used twice is overwritten. The modalities given to session decide whether
 * images may go out; the plain read helper allows none. Several text tests follow the advice in
 * the first line of an answer, because a model depends on it to get through a long file.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { Config } from '../../config/config.ts';
import type { InputModalities } from '../../models/modelModalities.ts';
import { getCellDisplayId, parseNotebook } from './notebook.ts';
import { isCacheableReadResult, readFileContent } from './readFileContent.ts';
import type { ReadForModelOptions } from './readResult.ts';

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'tarn-read-'));
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

function write(name: string, content: string | Buffer): string {
  const file = path.join(folder, name);
  writeFileSync(file, content);
  return file;
}

/**
 * Without an argument the model takes text only. Each call makes a new Config, so no modalities
 * carry over from one read to the next.
 */
function session(modalities: InputModalities = {}): Config {
  const config = new Config({ targetDir: folder });
  config.contentGeneratorConfig = { authType: 'openai', model: 'm', modalities };
  return config;
}

const read = (file: string, options?: ReadForModelOptions) =>
  readFileContent(file, session(), options);

describe('text', () => {
  const lines = (count: number) => Array.from({ length: count }, (_, index) => `line ${index + 1}`);

  // A whole file comes back exactly as it is, with its own line ends and no header. The header
  // appears once lines are missing before or behind. A line feed at the end starts no further
  // line: 'a\n\n\n' has three, so limit 3 is enough.
  test.each([
    ['a whole file', 'a\nb\n', {}, 'a\nb\n', false],
    ['one without a last line feed', 'a\r\nb', {}, 'a\r\nb', false],
    ['a limit that is just enough', 'a\nb\n', { limit: 2 }, 'a\nb\n', false],
    ['blank lines at the end', 'a\n\n\n', { limit: 3 }, 'a\n\n\n', false],
    [
      'the first lines',
      'a\nb\nc\n',
      { limit: 2 },
      '[Lines 1-2 of 3. To go on, read with offset 2.]\na\nb',
      true,
    ],
    [
      'the last',
      'a\nb\nc\n',
      { offset: 2 },
      '[Lines 3-3 of 3. This is the end of the file.]\nc',
      true,
    ],
    ['nothing', 'a\nb\nc\n', { offset: 3 }, '[No lines here. The file has 3 lines.]', true],
    ['one that speaks of PDFs', '// %PDF-1.7\n', {}, '// %PDF-1.7\n', false],
    ['UTF-16', Buffer.from('\ufeffä\n', 'utf16le'), {}, 'ä\n', false],
  ])('%s', async (_name, content, options, text, isTruncated) => {
    const result = await read(write('text', content), options);
    expect(result.llmContent).toBe(text);
    // The flag may be left out when nothing is missing.
    expect(result.isTruncated ?? false).toBe(isTruncated);
  });

  test('what the first line advises leads through the whole file', async () => {
    const all = lines(4_500);
    const file = write('long', all.join('\n'));
    const seen: string[] = [];
    let offset: number | undefined = 0;
    while (offset !== undefined) {
      const { llmContent } = await read(file, { offset });
      const [header = '', ...rest]: string[] = String(llmContent).split('\n');
      seen.push(...rest);
      // The last answer names no offset, which ends the loop.
      const next: string | undefined = /with offset (\d+)/.exec(header)?.[1];
      offset = next === undefined ? undefined : Number(next);
    }
    // Equality finds lines that were skipped as well as lines that were shown twice.
    expect(seen).toEqual(all);
  });

  test.each([
    ['a heavy file', {}, '1-300'],
    ['one of several in the same answer', { textRoom: 10_200 }, '1-50'],
  ])('%s ends at a line, and the first line says which one', async (_name, options, range) => {
    // Each line has 200 characters with its line feed: 300 lines make 60,000, and 50 lines make
    // 10,000, which fits into a textRoom of 10,200.
    const file = write('heavier', `${'x'.repeat(199)}\n`.repeat(1_500));
    const { llmContent } = await read(file, options);
    expect(String(llmContent).split('\n')[0]).toMatch(`[Lines ${range} of 1500. To go on`);
  });

  test('a long line is cut, and can be had whole', async () => {
    const long = 'x'.repeat(5_000);
    const file = write('wide', `a\n${long}\nb\n`);
    const cut = await read(file);
    expect(cut.isTruncated).toBe(true);
    // Offset 1 is the second line, the long one. Asking for it alone is what gives it uncut, as
    // the last check shows.
    expect(cut.llmContent).toContain('offset 1 and limit 1');
    expect(String(cut.llmContent).length).toBeLessThan(2_300);
    expect((await read(file, { offset: 1, limit: 1 })).llmContent).toContain(long);
  });

  test('a file in a single line shows its beginning, and nobody is sent after the rest', async () => {
    // One line of 100,003 characters. Here even limit 1 doesn't give all of it, so advice to read
    // on by offset would lead nowhere.
    const file = write('data.json', `[${'1,'.repeat(50_000)}1]`);
    for (const options of [{}, { offset: 0, limit: 1 }]) {
      const { llmContent } = await read(file, options);
      expect(String(llmContent).length).toBeLessThan(2_400);
      expect(llmContent).toMatch(/take what you need of it with grep_search or a program\]$/);
    }
  });

  test('more than may come back ends at a line, and reading on misses nothing', async () => {
    // 1,500 lines of 400 characters are about 600,000, so the size ends the answer before the file
    // does.
    const all = lines(1_500).map(line => line.padEnd(400, '.'));
    const file = write('heavy', all.join('\n'));
    const [header = '', ...rest] = String((await read(file)).llmContent).split('\n');
    expect(rest.length).toBeLessThan(1_000);
    expect(rest.at(-1)).toHaveLength(400);
    // Offsets count from 0, so the number of lines shown is also the offset of the first one not
    // shown.
    expect(header).toContain(`with offset ${rest.length}.`);
  });

  test('a byte offset starts at the next line; a place too deep is refused with that advice', async () => {
    const file = write('log', `${lines(100_000).join('\n')}\n`);
    const deep = await read(file, { byteOffset: 6_000, limit: 2 });
    // Byte 6,000 may lie inside a line. The pattern wants two complete lines, so the remainder of
    // a broken one must not appear.
    expect(deep.llmContent).toMatch(/read with byte_offset \d+\.\]\nline (\d+)\nline \d+$/);
    const behind = await read(file, { byteOffset: 9e9 });
    expect(behind.llmContent).toContain('No such lines behind byte 9000000000');
    expect(behind.isTruncated).toBe(true);
    const refused = await read(file, { offset: 99_000, maxScanBytes: 600_000 });
    expect(refused.error).toContain('The parameter is byte_offset');
  });
});

test.each([
  ['missing', 'File not found: missing', 'file_not_found'],
  ['sub', 'Use list_directory', 'invalid_tool_params'],
  ['pipe', 'no regular file', 'invalid_tool_params'],
])('%s can not be read, and says why', async (name, message, errorType) => {
  if (name === 'sub') mkdirSync(path.join(folder, name));
  // Nobody writes to this pipe, so a plain blocking open would wait for ever and the test would
  // hang.
  if (name === 'pipe') execFileSync('mkfifo', [path.join(folder, name)]);
  const result = await read(path.join(folder, name));
  expect(result.error).toContain(message);
  expect(result.errorType).toBe(errorType);
});

test('a binary file gives its kind and size, not its bytes', async () => {
  const result = await read(write('app.bin', Buffer.from([0x7f, 0x45, 0, 1, 2, 3])));
  expect(result.llmContent).toContain('app.bin is a binary file (.bin, 6 bytes)');
});

test('an open file is read even when its path leads elsewhere by now', async () => {
  const { open, rename } = await import('node:fs/promises');
  const file = write('checked', 'checked\n');
  const handle = await open(file);
  // The path now names the file with "planted", while the handle still belongs to the first one.
  // Reading by path would give the wrong text.
  await rename(write('other', 'planted\n'), file);
  const result = await readFileContent({ path: file, handle }, session());
  expect(result.llmContent).toBe('checked\n');
  // 'checked\n' has 8 bytes, and the status is taken with bigint numbers.
  expect(result.stats?.size).toBe(8n);
  expect(isCacheableReadResult(result)).toBe(true);
  // readFileContent leaves a handle open that it was given, so the test closes it.
  await handle.close();
});

describe('notebooks', () => {
  // The second cell has no id and is called after its index, cell-1. Its outputs cover a progress
  // line overwritten after a carriage return, an image that is only named, and an error with
  // colour codes that have to go.
  const notebook = {
    metadata: { kernelspec: { language: 'julia' } },
    cells: [
      { cell_type: 'markdown', id: 'intro', source: ['# Title\n', 'text'] },
      {
        cell_type: 'code',
        source: '1/0',
        outputs: [
          { output_type: 'stream', text: ['10%\r', '100%\n'] },
          { output_type: 'display_data', data: { 'image/png': 'AAAA' } },
          { output_type: 'error', ename: 'E', evalue: '', traceback: ['\u001b[31mbad\u001b[0m'] },
        ],
      },
    ],
  };

  test('show cells under the ids that an edit takes, with readable outputs', async () => {
    const { llmContent } = await read(write('n.ipynb', JSON.stringify(notebook)));
    expect(llmContent).toBe(
      [
        'Jupyter Notebook (julia, 2 cells)',
        '[intro] markdown\n# Title\ntext',
        '[cell-1] code\n1/0\nOutput:\n100%\n\n[non-text output: image/png]\nE: bad',
      ].join('\n\n'),
    );
    // The ids shown and the ids computed from the parsed cells have to agree, or an edit would
    // miss the cell the model has seen.
    const { cells } = parseNotebook(JSON.stringify(notebook));
    expect(cells.map(getCellDisplayId)).toEqual(['intro', 'cell-1']);
  });

  test('one that is broken is shown as text, so that it can be mended', async () => {
    // The broken JSON makes readNotebook give nothing, and the file then goes the way of any other
    // text.
    expect((await read(write('broken.ipynb', '{"cells": [}'))).llmContent).toBe('{"cells": [}');
  });
});

describe('images', () => {
  // Gives the sharp pipeline and not bytes, so that each test can choose format and metadata.
  const picture = (width: number, height: number) =>
    sharp({ create: { width, height, channels: 3, background: 'red' } });
  // The content may be a string, one part or a list. It is flattened to parts, and a plain string
  // is used as the text when no part has one. Without image data the buffer is empty.
  const readImage = async (file: string, options: ReadForModelOptions = {}, image = true) => {
    const result = await readFileContent(file, session({ image }), options);
    const parts = [result.llmContent]
      .flat()
      .flatMap(part => (typeof part === 'string' ? [] : part));
    const data = parts.find(part => part.inlineData)?.inlineData;
    const text = parts.find(part => part.text)?.text ?? result.llmContent;
    return { text, mimeType: data?.mimeType, bytes: Buffer.from(data?.data ?? '', 'base64') };
  };

  test('a small one goes out byte for byte, a large one as a view that fits', async () => {
    const small = await picture(300, 200).png().toBuffer();
    const same = await readImage(write('small.png', small));
    // Equal bytes show that the small image was not encoded again.
    expect(same.bytes.equals(small)).toBe(true);

    const file = write('large.png', await picture(6_000, 4_000).png().toBuffer());
    const view = await readImage(file);
    const { width, height } = await sharp(view.bytes).metadata();
    // The sides keep their ratio: 1548 / 1032 is 3 / 2, as is 6000 / 4000.
    expect([view.mimeType, width, height]).toEqual(['image/jpeg', 1548, 1032]);
    expect(view.text).toContain('6000 x 4000');

    // The region is given in thousandths of the sides: 10 of 1,000 is 60 of 6,000 and 40 of 4,000.
    // This small part is then enlarged fourfold, to a width of 240.
    const region = { x1: 500, y1: 500, x2: 510, y2: 510 };
    const part = await readImage(file, { region });
    expect(part.text).toContain('this part 60 x 40');
    expect((await sharp(part.bytes).metadata()).width).toBe(240);
  });

  test('a photo taken upright is shown upright', async () => {
    // Orientation 6 says that the stored pixels are to be turned by a quarter, so 4,000 x 3,000 is
    // seen as 3,000 x 4,000.
    const bytes = await picture(4_000, 3_000).withMetadata({ orientation: 6 }).jpeg().toBuffer();
    const view = await readImage(write('photo.jpg', bytes));
    expect(view.text).toContain('3000 x 4000');
    const { width = 0, height = 0 } = await sharp(view.bytes).metadata();
    expect(height).toBeGreaterThan(width);
  });

  test('a model that takes none gets a sentence, unless the image has another use', async () => {
    const file = write('seen.png', await picture(10, 10).png().toBuffer());
    expect((await readImage(file, {}, false)).text).toContain(
      '[Unsupported image file: "seen.png"',
    );
    // The same file and the same model; only the option makes the image part of the answer.
    const kept = await readImage(file, { preserveUnsupportedImage: true }, false);
    expect(kept.mimeType).toBe('image/png');
  });

  test('a damaged image never reaches the provider', async () => {
    // Twelve bytes still hold the eight of the PNG signature, so the file is taken for an image,
    // but there is nothing to decode.
    const bytes = (await picture(900, 900).png().toBuffer()).subarray(0, 12);
    const result = await readFileContent(write('damaged.png', bytes), session({ image: true }));
    expect(result.error).toContain('Failed to render');
  });
});
