/*
 * Runs the file search against real folders and real git repositories, from the crawl to the
 * ranked rows. Each test opens its own home and search, which are ended afterwards. The cases
 * cover ignore rules, walking without git, a list that goes stale after a checkout, and searches
 * that overtake each other.
 */
import { mkdirSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import {
  createTestHome,
  type TestHome,
  type TestHomeOptions,
} from '@tarn-code/testkit/homes/createTestHome';
import { afterEach, expect, test, vi } from 'vitest';
import { FileSearch } from './fileSearch.ts';

let home: TestHome;
let search: FileSearch;

function open(options?: TestHomeOptions): void {
  home = createTestHome(options);
  search = new FileSearch({ projectRoot: home.project });
}

afterEach(() => {
  // The search goes first, so that its matcher has ended before the folder disappears.
  search.dispose();
  home.remove();
  vi.useRealTimers();
});

test('git says what there is, and .tarnignore what of it stays hidden', async () => {
  open();
  home.write('.gitignore', 'out/\n*.log');
  home.write('.tarnignore', 'secret*');
  home.write('src/.gitignore', 'made.ts');
  home.write('src/made.ts', '');
  home.write('src/app.ts', '');
  home.write('kept.log', '');
  home.write('other.log', '');
  home.write('out/app.js', '');
  home.write('secret/app.key', '');
  // Force is needed because *.log is ignored; once tracked, kept.log must show up while other.log
  // stays hidden.
  home.git('add', '-f', 'kept.log', 'src/app.ts');
  home.write('new app.ts', '');
  home.write('src/[id]/page.tsx', '');
  expect(await search.search('app')).toEqual(['src/app.ts', 'new app.ts']);
  expect(await search.search('log')).toEqual(['kept.log']);
  // An empty pattern lists the top level alone, folders before files.
  expect(await search.search('')).toEqual([
    'src/',
    '.gitignore',
    '.tarnignore',
    'kept.log',
    'new app.ts',
  ]);
  expect(await search.search('*.TS')).toEqual(['new app.ts', 'src/[id]/page.tsx', 'src/app.ts']);
  expect(await search.search('[id]/p')).toEqual(['src/[id]/page.tsx']);
});

test('without git the folders are walked, but not through links', async () => {
  open({ git: false });
  home.write('.gitignore', 'out/');
  home.write('out/app.js', '');
  home.write('src/app.ts', '');
  mkdirSync(path.join(home.project, 'empty-app'));
  // The link leads to a folder above the project, so following it would bring in foreign rows.
  symlinkSync(home.home, path.join(home.project, 'link'));
  expect(await search.search('app')).toEqual(['empty-app/', 'src/app.ts']);
});

test('another branch has other files, and they are found without waiting for them', async () => {
  open();
  home.write('first-app.ts', '');
  home.git('add', '.');
  home.git('commit', '-m', 'a');
  home.git('checkout', '-b', 'other');
  home.write('second-app.ts', '');
  home.git('add', '.');
  home.git('commit', '-m', 'b');
  expect(await search.search('app')).toEqual(['first-app.ts', 'second-app.ts']);
  home.git('checkout', 'main');
  // Still the old list: the last check is under five seconds old, so the disk isn't compared yet.
  expect(await search.search('app')).toHaveLength(2);
  // Six seconds ahead is past the five-second interval. Only Date is faked, so real timers still
  // run.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 6_000 });
  // The first search after the jump may still show both files, as it merely starts the renewal;
  // hence the repeated asking.
  await vi.waitFor(async () => expect(await search.search('app')).toEqual(['first-app.ts']), 5_000);
});

test('a search that was overtaken is dropped', async () => {
  open();
  home.write('a.ts', '');
  await search.initialize();
  // All three raise the search counter before any of them resumes, so the first two find a newer
  // number and fail.
  const [first, second, third] = await Promise.allSettled(
    ['a', 'a.', 'a.t'].map(pattern => search.search(pattern)),
  );
  expect([first?.status, second?.status]).toEqual(['rejected', 'rejected']);
  expect(third).toMatchObject({ value: ['a.ts'] });
});
