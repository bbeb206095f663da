/*
 * Checks how a diff is parsed into file sections, classified, cut into chunks and sliced back out
 * of its bytes. Most cases are small tables of input and expected result; `section` builds a file
 * that is wholly added, so its text starts on the fifth line. Line numbers in the expectations
 * count from 1 and include both ends, as in the plan.
 */
import { expect, test } from 'vitest';
import { isSafeSplitPoint } from './chunkPlanner.ts';
import { classifyFile, parseDiff, splitHeaderPaths } from './diffParser.ts';
import { buildDiffPlan, chunksCoverDiff, sliceDiffByLines } from './diffPlan.ts';

const section = (path: string, lines: readonly string[]) =>
  [
    `diff --git a/${path} b/${path}`,
    `--- a/${path}`,
    `+++ b/${path}`,
    `@@ -0,0 +1,${lines.length} @@`,
    ...lines.map(line => `+${line}`),
  ].join('\n');

test('lines that look like headers stay lines of their hunk', () => {
  // Removing the SQL comment `-- a/x` gives `--- a/x`, and adding `++ b/x` gives `+++ b/x`. Only
  // the counts in `@@ -1,3 +1,3 @@` tell such lines from real headers: two removed, two added and
  // one shared line use up 3 and 3.
  const diff = `diff --git a/q.sql b/q.sql
--- a/q.sql
+++ b/q.sql
@@ -1,3 +1,3 @@
--- a/x
-diff --git a/x b/x
+++ b/x
+@@ -1 +1 @@
 end
\\ No newline at end of file
diff --git a/run.sh b/run.sh
old mode 100644
new mode 100755
diff --git a/old name.ts b/new.ts
similarity index 100%
rename from old name.ts
rename to new.ts
diff --git a/p.png b/p.png
Binary files a/p.png and b/p.png differ
`;
  expect(parseDiff(diff)).toMatchObject([
    {
      path: 'q.sql',
      diffStart: 1,
      diffEnd: 10,
      hunks: [{ diffStart: 4, diffEnd: 10, newCount: 3 }],
    },
    { path: 'run.sh', diffStart: 11, diffEnd: 13, hunks: [] },
    { path: 'new.ts', renameFrom: 'old name.ts' },
    { path: 'p.png', binary: true, diffEnd: 19 },
  ]);
});

test.each([
  ['a/x y b/x y', ['a/x y', 'b/x y']],
  ['a/old b/new', ['a/old', 'b/new']],
  ['a/x b/x b/x b/x', ['a/x b/x', 'b/x b/x']],
  ['"a/x\\ty" "b/x\\ty"', ['"a/x\\ty"', '"b/x\\ty"']],
  ['a/x "b/x\\ty"', ['a/x', '"b/x\\ty"']],
  ['"a/x b/x', undefined],
  ['nothing', undefined],
])('the header %s names %j', (rest, paths) => {
  expect(splitHeaderPaths(rest)).toEqual(paths);
});

test.each([
  ['src/a.ts', 'source'],
  ['src/a.test.ts', 'test'],
  ['tests/helper.py', 'test'],
  ['pkg/a_test.go', 'test'],
  ['src/latest.ts', 'source'],
  ['docs/guide.md', 'docs'],
  ['package-lock.json', 'generated'],
])('%s is %s', (path, kind) => {
  expect(classifyFile(path)).toBe(kind);
});

test('small files share a chunk, a long one is cut where a new block begins', () => {
  const body = Array.from({ length: 90 }, (_, line) => {
    if (line % 30 === 29) return '';
    return line % 30 === 0 ? `function f${line}() {` : '  call();';
  });
  const diff = ['a.ts', 'b.ts'].map(path => section(path, ['x'])).join('\n');
  const { chunks, wrapperSignal } = buildDiffPlan(`${diff}\n${section('long.ts', body)}\n`, 50);
  expect(chunks.map(({ startLine, endLine }) => [startLine, endLine])).toEqual([
    [1, 44],
    [45, 74],
    [75, 104],
  ]);
  expect(chunks[0]?.files.map(({ path }) => path)).toEqual(['a.ts', 'b.ts', 'long.ts']);
  expect(chunks[1]?.files).toEqual([{ path: 'long.ts', newStart: 31, newEnd: 60 }]);
  expect(wrapperSignal).toBe(false);
});

test.each([
  ['a file without any good place', section('a.ts', Array(1_000).fill('  x'))],
  ['text without a header', 'one\ntwo\n'.repeat(500)],
  ['nothing', ''],
])('each line has a reader: %s', (_name, diff) => {
  const { chunks, diffLines } = buildDiffPlan(diff, 100);
  expect(chunksCoverDiff(chunks, diffLines)).toBe(true);
  // The limit holds even where no line is a good place to cut: the first case has 1004 lines and
  // must still be split.
  expect(Math.max(0, ...chunks.map(({ lines }) => lines))).toBeLessThanOrEqual(100);
});

test.each([
  [
    [
      [1, 10],
      [12, 20],
    ],
    20,
    false,
  ],
  [
    [
      [11, 20],
      [1, 10],
    ],
    20,
    true,
  ],
  [
    [
      [1, 10],
      [10, 20],
    ],
    20,
    false,
  ],
  [[[1, 10]], 0, false],
] as const)('%j over %i lines: %s', (ranges, lineCount, isCovered) => {
  const chunks = ranges.map(([startLine, endLine]) => ({ startLine, endLine }));
  expect(chunksCoverDiff(chunks, lineCount)).toBe(isCovered);
});

test.each([
  [['+', '+export a'], true],
  [['+', '+  a'], false],
  [['+', '-export a'], false],
  [['+x', '+export a'], false],
  [['', ' export a'], true],
])('a chunk may begin at the second of %j: %s', (lines, isSafe) => {
  expect(isSafeSplitPoint(lines, 2)).toBe(isSafe);
});

test('slices keep bytes that are no text', () => {
  // In latin1 each character is one byte, so `\xe4` and `\xff` become lone bytes that are not
  // valid UTF-8. Decoding the diff as UTF-8 on the way would replace them.
  const diff = Buffer.from('1\n2\xe4\n3\n4\n5\xff\n6', 'latin1');
  const ranges = [
    { startLine: 5, endLine: 6 },
    { startLine: 1, endLine: 2 },
  ];
  expect(sliceDiffByLines(diff, ranges).toString('latin1')).toBe('1\n2\xe4\n5\xff\n6');
});
