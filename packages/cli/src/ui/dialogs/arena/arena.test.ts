/*
 * Pins down how the arguments of the start command are read, which source the figures of a result
 * have, and how changed files are grouped.
 */
import { expect, test } from 'vitest';
import { parseArenaArgs } from '../../../slashCommands/work/arenaCommand.ts';
import { getComparisonFileGroups, getDiffStats } from './arenaComparison.ts';

// Empty entries between commas vanish, a colon with nothing before it stays part of the model id,
// and a second --models belongs to the task.
test.each([
  [
    '--models a,,openai:b "do it"',
    [{ modelId: 'a' }, { authType: 'openai', modelId: 'b' }],
    'do it',
  ],
  ['fix the bug" --models :c', [{ modelId: ':c' }], 'fix the bug'],
  ['--models a x --models b', [{ modelId: 'a' }], 'x --models b'],
  ['nothing', [], 'nothing'],
])('/arena start %s', (text, models, task) => {
  expect(parseArenaArgs(text)).toEqual({ models, task });
});

/**
 * One line added and one deleted per file, so two files make +2/-2.
 */
const diff = (...files: string[]) =>
  files
    .map(file => `diff --git a/${file} b/${file}\n--- a/${file}\n+++ b/${file}\n+1\n-2`)
    .join('\n');

test('the figures of a result come from its summary, or else from its diff', () => {
  const none = { files: [], additions: 0, deletions: 0 };
  // The diff alone would give +1/-1: a summary wins even when it counts nothing.
  expect(getDiffStats({ diff: diff('a'), diffSummary: none }).text).toBe('+0/-0');
  expect(getDiffStats({ diff: diff('a', 'b') })).toEqual({
    text: '+2/-2',
    additions: 2,
    deletions: 2,
  });
  expect(getDiffStats({}).text).toBe('');
});

test('files that several have changed stand apart from those of one', () => {
  // The second agent names its file twice, which must still count as one agent. Having nothing of
  // its own, it gets no group.
  const agents = [
    { label: 'a', diff: diff('z', 'common', 'B') },
    { label: 'b', diff: diff('common', 'common') },
  ];
  expect(getComparisonFileGroups(agents)).toEqual([
    { label: 'common', files: ['common'] },
    { label: 'a-only', files: ['B', 'z'] },
  ]);
});
