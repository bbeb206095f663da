/*
 * Runs the link functions on real links in a fresh temporary folder, and holds the synchronous and
 * asynchronous forms to the same results. One test fixes the limit on the length of a chain, the
 * other what becomes of missing names.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  realpathNearestExisting,
  realpathNearestExistingAsync,
  resolveLeafSymlink,
  resolveLeafSymlinkAsync,
  resolveSymlinkChain,
  resolveSymlinkChainSync,
} from './symlinks.ts';

let folder: string;

beforeEach(() => {
  // The temporary folder may itself lie behind a link, as on macOS. Expected paths built from the
  // unresolved name would then differ from the results.
  folder = realpathSync.native(mkdtempSync(join(tmpdir(), 'links-')));
});

afterEach(() => rmSync(folder, { recursive: true }));

test('follows 40 links and no more', async () => {
  writeFileSync(join(folder, '0'), '');
  // Each link points to the number before it, so `40` is 40 links away from the file and `41` is
  // one more.
  for (let link = 1; link <= 41; link++) symlinkSync(String(link - 1), join(folder, String(link)));
  const [file, fortieth, tooMany] = ['0', '40', '41'].map(name => join(folder, name));

  expect(resolveLeafSymlink(fortieth!)).toBe(file);
  expect(await resolveLeafSymlinkAsync(fortieth!)).toBe(file);
  expect(resolveSymlinkChainSync(fortieth!)).toBe(file);
  expect(await resolveSymlinkChain(fortieth!)).toBe(file);

  // After 40 steps from `41` the lenient form stands at `1`, which is still a link, and returns
  // it. The strict forms throw instead.
  expect(resolveLeafSymlink(tooMany!)).toBe(join(folder, '1'));
  const error = {
    code: 'ELOOP',
    message: `ELOOP: too many levels of symbolic links, resolve '${tooMany}'`,
  };
  expect(() => resolveSymlinkChainSync(tooMany!)).toThrow(expect.objectContaining(error));
  await expect(resolveSymlinkChain(tooMany!)).rejects.toMatchObject(error);
});

test('keeps what is missing below a linked folder', async () => {
  mkdirSync(join(folder, 'real', 'inner'), { recursive: true });
  symlinkSync(join(folder, 'real'), join(folder, 'link'));
  // A relative target starts at the real folder, not at the one in the path.
  symlinkSync(join('..', 'new.txt'), join(folder, 'real', 'inner', 'dangling'));
  // In the first case the folders `a` and `b` are missing below the link, in the second the target
  // of the last link is.
  const cases = [
    [join(folder, 'link', 'a', 'b'), join(folder, 'real', 'a', 'b')],
    [join(folder, 'link', 'inner', 'dangling'), join(folder, 'real', 'new.txt')],
  ] as const;
  for (const [path, real] of cases) {
    expect(realpathNearestExisting(path)).toBe(real);
    expect(await realpathNearestExistingAsync(path)).toBe(real);
  }
});
