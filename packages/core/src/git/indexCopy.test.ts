/*
 * Checks against a real repository that git still looks into an edited file when it works from a
 * copied index.
 */
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { createTestHome } from '@tarn-code/testkit/homes/createTestHome';
import { expect, onTestFinished, test } from 'vitest';
import { copyIndex } from './indexCopy.ts';

test('an edit right after a commit is seen through a copy, too', async () => {
  const home = createTestHome();
  onTestFinished(home.remove);
  const secondOf = (path: string) => Math.floor(statSync(join(home.project, path)).ctimeMs / 1_000);
  let text = 0;
  // Both texts are one digit long, so size can't betray the edit; the loop repeats until file and
  // index share a second.
  do {
    home.write('a.txt', `${text++ % 10}`);
    home.git('add', '.');
    home.write('a.txt', `${text++ % 10}`);
  } while (secondOf('a.txt') !== secondOf('.git/index'));
  // From here on, a copy stamped with the present time would look newer than `a.txt`.
  await expect.poll(() => Math.floor(Date.now() / 1_000)).toBeGreaterThan(secondOf('.git/index'));
  const index = join(home.home, 'index');
  await copyIndex(join(home.project, '.git/index'), index);
  home.env['GIT_INDEX_FILE'] = index;
  expect(home.git('diff', '--name-only')).toBe('a.txt\n');
});
