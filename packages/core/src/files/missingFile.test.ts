/*
 * Checks the sentences offered for a path that leads nowhere, against real files in a temporary
 * project. One table covers neighbours in an existing folder and namesakes elsewhere; a second
 * test covers absolute paths whose tail fits the working folder.
 */
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { findMisplacedPath, hintAtNeighbours } from './missingFile.ts';

const home = useTestHome();

test.each([
  ['src/helper.ts', 'It was looked for in <src>, where there is: helpers.ts.'],
  ['src/Main.js', 'It was looked for in <src>, where there is: main.tsx.'],
  ['src/other.ts', 'It was looked for in <src>, which holds: helpers.ts, main.tsx, zebra.ts.'],
  [
    'source/deep/a.ts',
    'There is no folder <source/deep>; the path ends at <>, which holds: .git, src.',
  ],
  [
    'source/deep/zebra.ts',
    `There is no folder <source/deep>, but there is ${join('src', 'zebra.ts')} in <>.`,
  ],
])('who looks for %s hears what there is', (missing, hint) => {
  for (const file of ['src/helpers.ts', 'src/main.tsx', 'src/zebra.ts']) home.write(file, '');
  // Each part in angle brackets becomes an absolute path of this run's project; <> stands for the
  // project folder itself.
  const expected = hint.replace(/<(.*?)>/g, (_, path) => join(home.project, path));
  expect(hintAtNeighbours(join(home.project, missing), home.project)).toBe(` ${expected}`);
});

test('a path from the root may be one of the working folder', () => {
  home.write('src/a.ts', '');
  const find = (given: string) => findMisplacedPath(given, home.project);
  // Leading segments are dropped until the rest names a file: /workspace/src/a.ts fails whole,
  // then src/a.ts is found.
  for (const given of ['/src/a.ts', '/workspace/src/a.ts']) {
    expect(find(given)).toBe(
      `There is no ${given}. In the working folder, ${home.project}, there is ${join('src', 'a.ts')}.`,
    );
  }
  expect(find('/workspace/src/b.ts')).toBeUndefined();
  // A path already inside the working folder gets no hint.
  expect(find(join(home.project, 'src/a.ts'))).toBeUndefined();
});
