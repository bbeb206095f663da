/*
 * Builds a command folder with nested files and three links in a temporary home, then compares the
 * names found with and without a boundary.
 */
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { createTestHome } from '@tarn-code/testkit/homes/createTestHome';
import { expect, test } from 'vitest';
import { findCommandFiles } from './commandFiles.ts';

test('files are named after their folders, and links neither go in circles nor out', async () => {
  const home = createTestHome({ git: false });
  try {
    for (const file of [
      'x/a:b.md',
      'git/fix.toml',
      '.hidden/c.md',
      'd.txt',
      '../../elsewhere/e.md',
    ]) {
      home.write(join('commands', file), '');
    }
    const folder = join(home.project, 'commands');
    // This link leads back to its own ancestor, so following it blindly would never end.
    symlinkSync(folder, join(folder, 'git', 'again'));
    symlinkSync(join(home.project, '../elsewhere'), join(folder, 'out'));
    symlinkSync(join(home.project, '../elsewhere/e.md'), join(folder, 'e.md'));
    const list = async (boundary?: string) =>
      (await findCommandFiles(folder, boundary)).map(({ name }) => name);
    // The colon in `a:b.md` turns into `_`, because colons separate folders in a name. Without a
    // boundary, the next list gains `e` and `out:e`.
    expect(await list(home.project)).toEqual(['.hidden:c', 'git:fix', 'x:a_b']);
    expect(await list()).toEqual(['.hidden:c', 'e', 'git:fix', 'out:e', 'x:a_b']);
    expect(await findCommandFiles(join(folder, 'none'))).toEqual([]);
  } finally {
    home.remove();
  }
});
