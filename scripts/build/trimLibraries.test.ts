/*
 * Runs a small program through the plugin to see that rows without a match fail the build, then
 * checks the table of trims itself against the disk and against the measuring library.
 */
import { existsSync } from 'node:fs';
import { build } from 'esbuild';
import measureWidth from 'string-width';
import { expect, test } from 'vitest';
import { trimLibraries } from './trimLibraries.mjs';
import { FRAME_LETTERS, trims } from './trims.mjs';

test('a row that fits nothing in the program fails its build', async () => {
  // The text poses as `packages/cli/src/cli.ts` and a metafile is asked for, because the plugin
  // reports idle rows only when it finds that input.
  const building = build({
    stdin: {
      contents: "import width from 'string-width';\nconsole.log(width('a'));",
      sourcefile: 'packages/cli/src/cli.ts',
      resolveDir: '.',
    },
    bundle: true,
    platform: 'node',
    format: 'esm',
    write: false,
    metafile: true,
    logLevel: 'silent',
    plugins: [trimLibraries],
  });
  // A build that succeeds gives an empty list, so the expectations below fail instead of the test
  // breaking off.
  const { errors } = await building.then(
    () => ({ errors: [] }),
    (failure: { errors: Array<{ text: string }> }) => failure,
  );
  const texts = errors.map(({ text }) => text).join('\n');
  expect(texts).toContain('ink has changed: the row "the tools of its makers"');
  expect(texts).not.toContain('string-width has changed');
});

test('scenarios hold each row', () => {
  expect(trims.filter(({ heldBy }) => !existsSync(heldBy))).toEqual([]);
});

test('what is measured by counting has the width that the library would find', () => {
  const isPlain = new RegExp(`^[${FRAME_LETTERS}]$`);
  const letters = Array.from({ length: 0x3000 }, (_, code) => String.fromCodePoint(code));
  const plain = letters.filter(letter => isPlain.test(letter) && letter !== '\u200B');
  // Without this, a pattern that matched nothing would pass the next line with an empty list.
  expect(plain).toContain('⏸');
  expect(plain.filter(letter => measureWidth(letter) !== 1)).toEqual([]);
});
