/*
 * Tests the folder for scratch workspaces against a real file system: what is created and removed
 * in it, and which places are refused. Each test has its own temporary home, in which the scratch
 * path doesn't exist at first.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  createManagedScratchDirectory,
  prepareManagedScratchRoot,
  removeEmptyScratchDirectory,
} from './scratchRoot.ts';

let home: string;
let path: string;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'scratch-test-'));
  path = join(home, 'state', 'scratch');
});
afterEach(() => rmSync(home, { recursive: true, force: true }));

test('folders are made only in the place that was accepted, and go when they are empty', async () => {
  const root = await prepareManagedScratchRoot(path, [home]);
  const [first, second] = [
    await createManagedScratchDirectory(root),
    await createManagedScratchDirectory(root),
  ];
  writeFileSync(join(second, 'notes'), '');
  // The last folder lies outside the scratch root, so it is passed over without an error.
  for (const folder of [first, second, join(home, 'state')]) {
    await removeEmptyScratchDirectory(root, folder);
  }
  expect([first, second, join(home, 'state')].map(existsSync)).toEqual([false, true, true]);

  // The old folder is renamed, not deleted, so its inode stays in use. The new one has the same
  // path and mode but another identity.
  renameSync(path, join(home, 'old'));
  mkdirSync(path, { mode: 0o700 });
  await expect(createManagedScratchDirectory(root)).rejects.toThrow('identity changed');
});

test.skipIf(process.platform === 'win32')('a place that others can reach is refused', async () => {
  mkdirSync(path, { recursive: true });
  // Group rights alone are enough for a refusal: `0o750 & 0o077` is `0o050`, not 0.
  chmodSync(path, 0o750);
  await expect(prepareManagedScratchRoot(path, [])).rejects.toThrow('only to its owner');
  chmodSync(path, 0o700);
  const link = join(home, 'link');
  symlinkSync(path, link);
  await expect(prepareManagedScratchRoot(link, [])).rejects.toThrow('non-symlink');
  // The startup workspace would lie inside the scratch root.
  await expect(prepareManagedScratchRoot(path, [join(path, 'a')])).rejects.toThrow('conflicts');
});
