import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { hintAtNeighbours } from './missingFile.ts';

const home = useTestHome();

test.each([
  ['src/helper.ts', 'It was looked for in <src>, where there is: helpers.ts.'],
  ['src/Main.js', 'It was looked for in <src>, where there is: main.tsx.'],
  ['src/other.ts', 'It was looked for in <src>, which holds: helpers.ts, main.tsx, zebra.ts.'],
  [
    'source/deep/a.ts',
    'There is no folder <source/deep>; the path ends at <>, which holds: .git, src.',
  ],
])('who looks for %s hears what there is', (missing, hint) => {
  for (const file of ['src/helpers.ts', 'src/main.tsx', 'src/zebra.ts']) home.write(file, '');
  const expected = hint.replace(/<(.*?)>/g, (_, path) => join(home.project, path));
  expect(hintAtNeighbours(join(home.project, missing))).toBe(` ${expected}`);
});
