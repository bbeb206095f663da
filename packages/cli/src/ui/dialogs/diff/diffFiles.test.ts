/*
 * Checks the functions behind the diff dialog without drawing anything. The hunk and the
 * statistics at the top are shared, and tests spread them into variants instead of changing them.
 * Messages are compared as English text, so a new wording has to be followed here.
 */
import { expect, test } from 'vitest';
import {
  createCurrentSource,
  createTurnSources,
  emptyMessage,
  getVisibleWindow,
  hunksToUnifiedDiff,
  refuseDetail,
} from './diffFiles.ts';

const hunk = { oldStart: 1, oldLines: 1, newStart: 1, newLines: 1, lines: ['-a', '+b'] };
const stats = { filesCount: 5, linesAdded: 3, linesRemoved: 2 };

test.each([
  [40, 38, 10, 30, 40],
  [40, 0, 10, 0, 10],
  [40, 20, 10, 15, 25],
  [5, 4, 10, 0, 5],
])('of %i files with number %i chosen, %i rows show %i to %i', (total, chosen, size, ...shown) => {
  // For index 38 of 40 with 10 rows, the start is first 33 and the end is cut to 40; the start is
  // then pulled back to 30 so that the window stays full.
  const { start, end } = getVisibleWindow(total, chosen, size);
  expect([start, end]).toEqual(shown);
});

test('a diff has one header for all of its hunks', () => {
  expect(hunksToUnifiedDiff('a\x1b.txt', [hunk, { ...hunk, newStart: 9 }])).toBe(
    '--- a/a\\u001b.txt\n+++ b/a\\u001b.txt\n@@ -1,1 +1,1 @@\n-a\n+b\n@@ -1,1 +9,1 @@\n-a\n+b',
  );
  expect(hunksToUnifiedDiff('a', [])).toBe('');
});

test('a new file has lost no lines, and a file without hunks says why it stays closed', () => {
  const files = new Map([
    ['new', { added: 2, removed: 1, isUntracked: true }],
    ['old', { oldPath: 'older' }],
    ['picture', { isBinary: true }],
  ]);
  // A Map keeps the order of insertion, so the files come out as new, old and picture, and just
  // the second has a hunk.
  const source = createCurrentSource({ stats, perFileStats: files }, new Map([['old', [hunk]]]));
  // The one removed line is dropped because the file is untracked. The mark for a new file belongs
  // to turns and stays false here.
  expect(source.files[0]).toMatchObject({ added: 2, removed: 0, isNewFile: false });
  expect(source.files[1]).toMatchObject({ oldDisplayPath: 'older', added: 0, hasHunks: true });
  expect(source.files.map(refuseDetail)).toEqual([
    'No diff content available for this file.',
    undefined,
    'Binary file — no diff to view.',
  ]);
});

test('prompts are called by their first words, the newest first', () => {
  const turns = [1, 2].map(() => ({ promptId: '', timestamp: new Date(), files: [] }));
  const prompts = ['forgotten by now', 'first\nthing', 'then do something quite different'];
  // Three prompts meet two turns, so the first prompt gets no label. "then do something" has 17
  // characters, and "quite" would bring it to 22, past the limit of 20.
  const labels = createTurnSources(turns, prompts).map(({ label }) => label);
  expect(labels).toEqual(['then do something…', 'first thing']);
});

test('an empty list says why it is empty', () => {
  const current = { kind: 'current' } as const;
  const many = { stats, perFileStats: new Map() };
  const none = { ...many, stats: { ...stats, filesCount: 0 } };
  expect([
    emptyMessage(undefined, undefined, false),
    emptyMessage(current, undefined, true),
    emptyMessage(current, many, true),
    emptyMessage(current, none, true),
    emptyMessage({ kind: 'turn' }, none, true),
  ]).toEqual([
    expect.stringContaining('checkpointing is disabled'),
    expect.stringContaining('HEAD is missing'),
    expect.stringContaining('5 files changed but the diff is too large'),
    'Working tree is clean.',
    'No file changes were captured in this turn.',
  ]);
});
