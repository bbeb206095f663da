/*
 * Checks the text that getFolderStructure gives for real files in a test home: the order of
 * entries, ignored names, the marks for what is left out, and the error text. In the first test
 * the files build up from step to step, so its later numbers rest on what was written before.
 */
import { join, sep } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { FileDiscoveryService } from './fileDiscoveryService.ts';
import { getFolderStructure } from './folderStructure.ts';

const home = useTestHome();

test('the tree shows the upper levels first and marks what it leaves out', async () => {
  for (const file of ['src/deep/x.ts', 'src/a.ts', 'node_modules/m/i.js', 'log.txt', 'b.md']) {
    home.write(file, '');
  }
  home.write('.gitignore', '*.txt');
  const fileService = new FileDiscoveryService(home.project);
  const text = await getFolderStructure(home.project, { fileService });
  const listing = [
    `${home.project}${sep}`,
    `  node_modules${sep} (...)`,
    `  src${sep}`,
    `    deep${sep}`,
    '      x.ts',
    '    a.ts',
    '  .gitignore',
    '  b.md',
  ];
  expect(text).toBe(['Showing up to 200 items:', '', ...listing].join('\n'));

  // Three folders leave 6 of the 9 places. The root's 2 files take theirs, a.ts fits into the 4
  // left, and deep with its 1 + 50 files gives only their number.
  for (let index = 0; index < 50; index++) home.write(`src/deep/fixture${index}.ts`, '');
  const options = { fileService, maxItems: 9 };
  expect(await getFolderStructure(home.project, options)).toContain(
    `    deep${sep} (51 files)\n    a.ts\n  .gitignore\n  b.md`,
  );
  // Now the root has 52 files but gets at most half of the 6 places: .gitignore, b.md and one more
  // name, then the line with the rest.
  for (let index = 0; index < 50; index++) home.write(`c${index}.md`, '');
  expect(await getFolderStructure(home.project, options)).toMatch(
    /b\.md\n.*\n {2}\.\.\. and \d+ files$/,
  );
  const missing = join(home.project, 'missing');
  expect(await getFolderStructure(missing)).toBe(
    `Error: Could not read directory "${missing}". Check path and permissions.`,
  );
});

test('sources are named before what stands beside them', async () => {
  for (let index = 0; index < 12; index++) home.write(`src/s${index}.ts`, '');
  for (let index = 0; index < 8; index++) home.write(`docs/css/d${index}.css`, '');
  // Three folders leave 15 places. The 12 sources are served first, and the remaining 3 can't hold
  // all 8 stylesheets, so css shows none of them.
  const text = await getFolderStructure(home.project, { maxItems: 18 });
  expect(text).toContain('s11.ts');
  expect(text).toContain(`css${sep} (8 files)`);
});
