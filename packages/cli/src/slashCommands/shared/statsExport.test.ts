/*
 * Runs the export against a temporary project folder that is made anew for each test and removed
 * afterwards. One allowed path is written twice, then a row of paths is refused, and the files
 * that were there before must keep their text.
 */
import { mkdirSync, symlinkSync } from 'node:fs';
import { createTestHome, type TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { writeStatsExport } from './statsExport.ts';

let home: TestHome;
beforeEach(() => {
  home = createTestHome({ git: false });
});
afterEach(() => home.remove());

test('figures stay inside of the working folder, also behind links', async () => {
  const write = (file: string) => writeStatsExport(home.project, file, 'a,b\n');
  await write('new/folder/use.csv');
  // The second write meets a file that begins with the same heading line, so it may replace it.
  await write('new/folder/use.csv');
  expect(home.read('new/folder/use.csv')).toBe('a,b\n');

  mkdirSync(`${home.home}/out`);
  home.write(`${home.home}/file`, 'mine');
  symlinkSync(`${home.home}/out`, `${home.project}/out`);
  symlinkSync(`${home.home}/file`, `${home.project}/link.csv`);
  home.write('own.csv', 'mine');
  // Covers leaving the folder by name, a linked folder, a missing folder behind that link, a
  // linked file, the root itself, a folder, and a file with other text.
  const refused = [
    '../use.csv',
    'out/use.csv',
    'out/new/use.csv',
    'link.csv',
    '.',
    'new',
    'own.csv',
  ];
  for (const file of refused) {
    await expect(write(file), file).rejects.toThrow();
  }
  expect(home.read(`${home.home}/file`) + home.read('own.csv')).toBe('minemine');
});
