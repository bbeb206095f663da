/*
 * Checks how pictures and diagrams reach the terminal, from the choice of a protocol to the text
 * or sequences that come out. Environments are passed as plain objects, so the terminal of whoever
 * runs the tests has little influence. Small shell scripts, put first in the PATH, play `chafa`
 * and `mmdc` and write each call to a file named `calls`, which shows whether a cache was used.
 * These scripts and the colon in the PATH need a POSIX system.
 */
import { chmod, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import os from 'node:os';
import path from 'node:path';
import { deflateSync } from 'node:zlib';
import { expect, onTestFinished, test, vi } from 'vitest';
import { BoundedCache } from '../../text/boundedCache.ts';
import { stringWidth } from '../../text/textWidth.ts';
import { renderDiagramImage } from './diagramImage.ts';
import { appendBoundedRendererOutput, findExecutable, findMmdc } from './externalRenderers.ts';
import { fitImageToTerminal } from './fitImage.ts';
import { detectTerminalImageProtocol, supportsKittyImageProtocol } from './imageProtocol.ts';
import { renderTerminalImage } from './inlineImage.ts';
import { buildKittyPlaceholder, encodeKittyImageCommand } from './kittyImage.ts';

// Each row gives an environment, the protocol for diagrams and whether other pictures may use
// kitty's. The last two differ where a variable concerns diagrams alone, and for Warp, which is
// refused just for the other pictures.
test.each([
  [{ TERM: 'xterm-kitty' }, 'kitty', true],
  [{ TERM_PROGRAM: 'ghostty' }, 'kitty', true],
  [{ TERM: 'xterm-kitty', TMUX: '1' }, undefined, false],
  [{ TERM: 'xterm-kitty', SSH_TTY: '/dev/pts/1' }, undefined, false],
  [{ TERM: 'xterm-kitty', NO_COLOR: '1' }, undefined, false],
  [{ TERM: 'xterm-kitty', TARN_CODE_DISABLE_MERMAID_IMAGES: '1' }, undefined, true],
  [{ TERM: 'xterm-kitty', TARN_CODE_MERMAID_IMAGE_PROTOCOL: 'OFF' }, undefined, true],
  [{ TARN_CODE_MERMAID_IMAGE_PROTOCOL: 'iTerm' }, 'iterm2', false],
  [{ TERM_PROGRAM: 'WezTerm' }, 'iterm2', false],
  [{ KITTY_WINDOW_ID: '1', TERM_PROGRAM: 'WarpTerminal' }, 'kitty', false],
  [{ TERM: 'xterm-256color' }, undefined, false],
])('the protocol for %o', (env, forDiagrams, isKitty) => {
  expect(detectTerminalImageProtocol(env, true)).toBe(forDiagrams);
  expect(supportsKittyImageProtocol(env, true)).toBe(isKitty);
  expect(detectTerminalImageProtocol(env, false)).toBeUndefined();
});

test('a picture is sent in pieces that the terminal takes', () => {
  // 7500 zero bytes become 10,000 times `A` in base64, cut into 4096, 4096 and 1808. The first
  // piece carries the keys, and `m=0` marks the last. Splitting leaves an empty text after the
  // final terminator, hence the `undefined`.
  const pieces = encodeKittyImageCommand(Buffer.alloc(7500), 'a=T,i=1').split('\x1b\\');
  expect(pieces.map(piece => /^\x1b_G([^;]*);(.*)$/.exec(piece)?.slice(1))).toEqual([
    ['a=T,i=1,m=1', 'A'.repeat(4096)],
    ['m=1', 'A'.repeat(4096)],
    ['m=0', 'A'.repeat(1808)],
    undefined,
  ]);
});

test('each cell of a placeholder says where it belongs', () => {
  const { color, lines } = buildKittyPlaceholder(255, 3, 2);
  // 255 is ff in hexadecimal, filled up to six digits.
  expect(color).toBe('#0000ff');
  expect(lines.map(stringWidth)).toEqual([3, 3]);
  // The first mark after each placeholder is the row and the second the column: U+0305 stands for
  // 0, U+030D for 1 and U+030E for 2. This is row 1 with columns 0 to 2.
  expect(lines[1]).toBe('\u{10eeee}\u030d\u0305\u{10eeee}\u030d\u030d\u{10eeee}\u030d\u030e');
});

// With cells half as wide as high, 120 columns need 500 / 1000 * 120 * 0.5 = 30 rows. A height of
// 2 is raised to the minimum of 4, and a width of 10 to 16, which gives 4 rows.
test.each([
  [200, undefined, { widthCells: 120, rows: 30 }],
  [200, 2, { widthCells: 120, rows: 4 }],
  [10, undefined, { widthCells: 16, rows: 4 }],
])('a diagram in %s columns and %s rows', (width, height, shape) => {
  expect(fitImageToTerminal({ width: 1000, height: 500 }, width, height, {})).toEqual(shape);
});

test('a cache forgets the oldest, and what has grown too large', () => {
  const cache = new BoundedCache<string>(2, 10, value => value.length);
  cache.remember('a', 'aaaa');
  cache.remember('b', 'bbbb');
  // Eleven characters exceed the whole limit of 10. The old value under this key has to go too, or
  // `get` would return something outdated.
  cache.remember('a', 'a'.repeat(11));
  expect(cache.get('a')).toBeUndefined();
  // Four and six characters fill the limit exactly, so both stay. The next entry is one too many,
  // and `b` as the oldest makes way.
  cache.remember('c', 'cccccc');
  expect([cache.get('b'), cache.get('c')]).toEqual(['bbbb', 'cccccc']);
  cache.remember('d', 'd');
  expect([cache.get('b'), cache.get('d')]).toEqual([undefined, 'd']);
});

test('the output of a renderer is cut at its limit, once', () => {
  // One character too many in total. The second check uses `toBe` because the very same object
  // must come back.
  const cut = appendBoundedRendererOutput({ text: 'a', truncated: false }, 'b'.repeat(1_000_000));
  expect(cut.text).toHaveLength(1_000_000);
  expect(appendBoundedRendererOutput(cut, 'c')).toBe(cut);
});

test('a picture becomes text where the terminal knows none', async () => {
  const folder = await createFolder();
  // The doubled backslashes reach the shell as `\033`, which `printf` turns into an escape
  // character. Hiding the cursor has to disappear from the result, while the colours stay.
  const chafa = `#!/bin/sh\necho "$@" >> ${folder}/calls\nprintf '\\033[?25l\\033[31mpicture\\033[0m\\n'`;
  await writeProgram(folder, 'chafa', chafa);
  const env = { PATH: `${folder}:${process.env['PATH']}` };
  const request = { contentWidth: 60, env };
  const picture = path.join(folder, 'picture.png');
  await writeFile(picture, createPng(640, 480));

  const draw = () =>
    renderTerminalImage(
      { type: 'terminal_image', filePath: picture, mimeType: 'image/png' },
      request,
    );
  expect(await draw()).toEqual({ kind: 'ansi', lines: ['\x1b[31mpicture\x1b[0m'] });
  // The pattern below covers the whole log, so a second run of `chafa` would break it. 32x12 comes
  // from a screen of 24 rows: half of it is 12, and 12 / (480 / 640 * 0.5) = 32 columns.
  await draw();
  const calls = await readFile(path.join(folder, 'calls'), 'utf8');
  expect(calls).toMatch(
    /^--animate=off --format=symbols --symbols=block --size=32x12 \S*tarn-mermaid-\S*\/diagram\.png\n$/,
  );

  const file = path.join(folder, 'a.png');
  // 9000 pixels are more than the 8192 allowed for a side, although the file is tiny.
  await writeFile(file, createPng(9000, 1));
  const display = { type: 'terminal_image', filePath: file, mimeType: 'image/png' } as const;
  expect((await renderTerminalImage(display, request)).kind).toBe('unavailable');
  const missing = { ...display, filePath: folder };
  expect(await renderTerminalImage(missing, request)).toEqual({
    kind: 'unavailable',
    reason: 'The image is not a regular file.',
  });
});

test('diagrams are drawn by installed programs, by those of the project only when asked to', async () => {
  const folder = await createFolder();
  const png = path.join(folder, 'out.png');
  await writeFile(png, createPng(100, 100));
  // The fourth argument is the output path, after `-i`, the input and `-o`. A new order of the
  // options in `renderMermaidPng` would break this script.
  await writeProgram(folder, 'mmdc', `#!/bin/sh\necho run >> ${folder}/calls\ncp ${png} "$4"`);
  const env = { PATH: `${folder}:${process.env['PATH']}`, TERM: 'xterm-kitty' };
  const room = { contentWidth: 40, env, isTerminal: true };

  // Both are started before either has ended, and still one run of `mmdc` and one shared result
  // object are expected.
  const results = await Promise.all([
    renderDiagramImage('graph TD\nA-->B', room),
    renderDiagramImage('graph TD\nA-->B', room),
  ]);
  expect(results[0]).toMatchObject({
    kind: 'terminal-image',
    placeholder: { lines: { length: 20 } },
  });
  expect(results[1]).toBe(results[0]);
  expect(await readFile(path.join(folder, 'calls'), 'utf8')).toBe('run\n');

  const project = await createFolder();
  const bin = path.join(project, 'node_modules', '.bin');
  await writeProgram(bin, 'mmdc', '#!/bin/sh');
  // `findExecutable` resolves the project's folder from the working directory. First that folder
  // is in the PATH and must be passed over; then the PATH is empty, and the permission alone has
  // to find the program.
  vi.spyOn(process, 'cwd').mockReturnValue(project);
  expect(findMmdc({ PATH: bin })).toBeUndefined();
  const allowing = { PATH: '', TARN_CODE_MERMAID_ALLOW_LOCAL_RENDERERS: '1' };
  expect(findExecutable('mmdc', allowing)).toBe(path.join(bin, 'mmdc'));
});

async function createFolder(): Promise<string> {
  const folder = await mkdtemp(path.join(os.tmpdir(), 'tarn-images-'));
  // Registered right after creation, so the folder is also removed when the test fails.
  onTestFinished(() => rm(folder, { recursive: true }));
  return folder;
}

async function writeProgram(folder: string, name: string, text: string): Promise<void> {
  const { mkdir } = await import('node:fs/promises');
  await mkdir(folder, { recursive: true });
  await writeFile(path.join(folder, name), text);
  // `writeFile` creates files without the right to execute them, and the search would pass over
  // the script.
  await chmod(path.join(folder, name), 0o755);
}

/**
 * Just enough of a PNG for the size checks: width and height stand at the start of IHDR, followed
 * by a bit depth of 8. The checksums stay zero and the pixel data is a single byte, so a real
 * decoder would refuse it.
 */
function createPng(width: number, height: number): Buffer {
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  header[8] = 8;
  const chunk = (type: string, data: Buffer) => {
    const length = Buffer.alloc(4);
    length.writeUInt32BE(data.length);
    return Buffer.concat([length, Buffer.from(type), data, Buffer.alloc(4)]);
  };
  return Buffer.concat([
    Buffer.from('89504e470d0a1a0a', 'hex'),
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(Buffer.alloc(1))),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}
