/*
 * Tries the reading and deleting of screenshots on real files, folders and links in a temporary
 * folder that all tests share and that is removed at the end.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { deleteCapture, readPrivatePng } from './privatePng.ts';

const folder = mkdtempSync(join(tmpdir(), 'png-'));
const path = (name: string) => join(folder, name);
afterAll(() => rmSync(folder, { recursive: true }));

test('only a picture that is no link is read', async () => {
  // The eight bytes of the PNG signature are enough; what follows them isn't checked.
  const png = Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), Buffer.from('rest')]);
  writeFileSync(path('a.png'), png);
  writeFileSync(path('empty.png'), '');
  writeFileSync(path('photo.png'), 'JFIF of some length');
  mkdirSync(path('folder.png'));
  symlinkSync(path('a.png'), path('link.png'));
  expect(await readPrivatePng(path('a.png'))).toEqual(png);
  // Each name fails at a different check: the link before it is opened, the empty file by its
  // size, the folder for not being a file, the photo by its first bytes.
  for (const [name, message] of [
    ['link.png', 'a symbolic link'],
    ['empty.png', 'an invalid screenshot'],
    ['folder.png', 'an invalid screenshot'],
    ['photo.png', 'a non-PNG'],
  ] as const) {
    await expect(readPrivatePng(path(name))).rejects.toThrow(message);
  }
});

test('only files of the folder for captures are deleted', async () => {
  mkdirSync(path('captures'));
  for (const name of ['mine.txt', 'captures/a.png']) writeFileSync(path(name), 'x');
  symlinkSync(path('mine.txt'), path('captures/link.png'));
  // The link resolves to `mine.txt`, outside of `captures`, so its target stays. The missing file
  // must not throw.
  for (const name of ['mine.txt', 'captures/link.png', 'captures/a.png', 'captures/gone.png']) {
    await deleteCapture(path(name), path('captures'));
  }
  expect(['mine.txt', 'captures/a.png'].map(name => existsSync(path(name)))).toEqual([true, false]);
});
