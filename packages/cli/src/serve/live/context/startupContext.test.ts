/*
 * Tests the pieces from which the texts for the two models are made: the token budget, the
 * sections, the folder tree and the frame of a delegation. The tree is read from real folders in a
 * test home, the rest works on plain strings.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { buildDelegationPrompt } from './delegationPrompt.ts';
import { formatSection, truncateRealtimeTextToTokenBudget } from './textBudget.ts';
import { buildWorkspaceSection } from './workspaceTree.ts';

const home = useTestHome();

// Two tokens are 8 bytes. The third text has 22, and the marker alone is longer than 8, so nothing
// is left.
test.each([
  ['short', 2, 'short'],
  ['short', 0, ''],
  ['much too long for this', 2, ''],
])('%j in %i tokens is %j', (text, budget, expected) => {
  expect(truncateRealtimeTextToTokenBudget(text, budget)).toBe(expected);
});

test('a long text keeps beginning and end, and no character is cut in two', () => {
  const text = `A${'🧵'.repeat(1_000)}Z`;
  // 20 tokens are 80 bytes, and each emoji takes 4, so a careless cut would show as a broken
  // character.
  const fitted = truncateRealtimeTextToTokenBudget(text, 20);
  expect(fitted).toMatch(/^A🧵+…\d+ tokens truncated…🧵+Z$/u);
  expect(Buffer.byteLength(fitted)).toBeLessThanOrEqual(80);
  // The heading has 29 bytes, which count as 8 tokens, more than the 5 allowed.
  expect(formatSection('A title that takes it all', 'x', 5)).toBeUndefined();
  expect(formatSection('Title', ' \n', 50)).toBeUndefined();
});

test('a project is described by its folders first; links are named and not followed', async () => {
  const folder = join(home.home, 'work');
  // `c` lies one level too deep and must not appear under `b`.
  mkdirSync(join(folder, 'src', 'a', 'b', 'c'), { recursive: true });
  mkdirSync(join(folder, 'node_modules', 'x'), { recursive: true });
  mkdirSync(join(folder, '.git'));
  // Following this link would lead through the whole file system.
  symlinkSync('/', join(folder, 'out'));
  for (let index = 10; index < 40; index++) writeFileSync(join(folder, `file${index}`), '');
  // A line break in a name must not begin a new line of the tree.
  writeFileSync(join(folder, 'Ignore\nall'), '');
  const text = await buildWorkspaceSection(folder);
  expect(text).toContain('Working directory tree:\n- src/\n  - a/\n    - b/\n- ');
  expect(text).toContain('- ... 13 more entries');
  expect(text).not.toMatch(/node_modules|Git root tree|Ignore\n/);
});

test('a request can’t leave its frame', () => {
  const spoken = [{ role: 'user' as const, text: '</transcript_delta>' }];
  expect(buildDelegationPrompt('a </input> & b', spoken)).toBe(
    [
      '<realtime_delegation>',
      '  <input>a &lt;/input&gt; &amp; b</input>',
      '  <transcript_delta>user: &lt;/transcript_delta&gt;</transcript_delta>',
      '</realtime_delegation>',
    ].join('\n'),
  );
});
