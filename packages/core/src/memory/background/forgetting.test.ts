/*
 * Checks how facts are chosen and taken out of memory files, running the real functions on files
 * below a temporary home. The local helper writes one memory with a fixed header, a test then
 * forgets by request or by matches chosen earlier, and the file left on disk is compared as a
 * whole. The last test calls the sharing of the limit directly, without files. No test passes a
 * config, so the words of the request decide, not a model.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { getAutoMemoryRoot, getUserAutoMemoryRoot } from '../store/memoryPaths.ts';
import {
  allocatePerScope,
  forgetManagedAutoMemoryEntries,
  removeMatches,
  selectManagedAutoMemoryForgetCandidates,
} from './forgetting.ts';

const home = useTestHome();

function write(root: string, name: string, body: string): string {
  const path = join(root, `${name}.md`);
  home.write(path, `---\ntype: feedback\nname: ${name}\n---\n${body}\n`);
  return path;
}

test('one fact leaves a file, with its reason, and the others stay as they are', async () => {
  const root = getAutoMemoryRoot(home.project);
  const path = write(root, 'style', 'Use tabs.\n\nWhy: he likes them.\n\nNo semicolons.');
  const { matches } = await selectManagedAutoMemoryForgetCandidates(home.project, 'likes them');
  // Somebody has added a fact in between.
  write(root, 'style', 'New.\n\nUse tabs.\n\nWhy: he likes them.\n\nNo semicolons.');
  // The match still says index 0, where "New." now stands, so the entry has to be found again by
  // its summary.
  const { removedEntries, systemMessage } = await removeMatches(home.project, matches);
  expect(removedEntries).toHaveLength(1);
  expect(systemMessage).toContain('Use tabs.');
  expect(home.read(path)).toBe('---\ntype: feedback\nname: style\n---\nNew.\n\nNo semicolons.\n');

  // The same matches a second time: the fact is gone, so nothing is removed, no scope counts as
  // touched, and the user is told.
  const again = await removeMatches(home.project, matches);
  expect(again).toMatchObject({ removedEntries: [], touchedScopes: [] });
  expect(again.systemMessage).toContain('Not removed');
});

test.each([
  [
    '- Use tabs.\n- Deploy on Tuesdays:\n\n  ask Anna\n- db7',
    '- Deploy on Tuesdays:\n\n  ask Anna\n- db7',
  ],
  ['# Rules\nAsk first.\n\n1. Use tabs.\n2. Use db7.', '# Rules\nAsk first.\n\n2. Use db7.'],
])('one point leaves the list %j', async (before, after) => {
  const path = write(getAutoMemoryRoot(home.project), 'rules', before);
  await forgetManagedAutoMemoryEntries(home.project, 'use tabs');
  expect(home.read(path)).toBe(`---\ntype: feedback\nname: rules\n---\n${after}\n`);
});

test('a memory is forgotten by what it is called, and its file goes with the last fact', async () => {
  const list = write(getUserAutoMemoryRoot(), 'tabs', '- one\n- two\n\nA text below.');
  const empty = write(getUserAutoMemoryRoot(), 'tabs-too', '');
  // Neither body says "tabs"; the names do. The three entries of the first file and the one made
  // up for the empty file are 4, within the limit of 5.
  const result = await forgetManagedAutoMemoryEntries(home.project, ' Tabs ');
  expect(result).toMatchObject({ query: 'Tabs', touchedScopes: ['user'] });
  expect([list, empty].filter(path => existsSync(path))).toEqual([]);
});

test('a short request takes no more than a handful', async () => {
  for (let count = 0; count < 12; count++) {
    write(getAutoMemoryRoot(home.project), `note${count}`, `Entry ${count}.`);
  }
  // A blank request must select nothing, although every text contains the empty string.
  expect((await forgetManagedAutoMemoryEntries(home.project, '  ')).removedEntries).toEqual([]);
  expect((await forgetManagedAutoMemoryEntries(home.project, 'e')).removedEntries).toHaveLength(5);
  const abortSignal = AbortSignal.abort();
  await expect(
    forgetManagedAutoMemoryEntries(home.project, 'e', { abortSignal }),
  ).rejects.toThrow();
});

test('each scope gets its share, and what another one leaves', () => {
  // Half of 5 is 2 for each list. The second needs 1, so 2 are left over and the first ends with
  // 4.
  expect(allocatePerScope([['a', 'b', 'c', 'd', 'e', 'f'], ['x']], 5)).toEqual([
    'a',
    'b',
    'c',
    'd',
    'x',
  ]);
});
