/*
 * Checks the decisions that a capture rests on: from which commit a later round starts, whether a
 * diff can be narrowed, which files import a changed one, what a reader may open, and how lines
 * are counted. Commit history comes from a small probe in memory, while the import and link tests
 * write real files below one shared test home. Tables hold the cases in which a single value tips
 * the result.
 */
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { computeDiffStats } from './diffStats.ts';
import {
  candidatesFor,
  dependentsOfChanged,
  discoverWorkspacePackages,
  scanImportSpecifiers,
} from './importGraph.ts';
import { type CommitProbe, resolveIncrementalAnchor, selectNarrowing } from './incrementalScope.ts';
import { classifyHeavy } from './planReport.ts';
import { containedWorktreeReader } from './treeReader.ts';

const home = useTestHome();

/**
 * Ids of forty equal hex digits have the shape of a commit id, and their alphabetical order serves
 * as the order of history.
 */
const [BASE, OLD, HEAD, FOREIGN] = ['a', 'b', 'c', 'd'].map(digit => digit.repeat(40)) as [
  string,
  string,
  string,
  string,
];
/** BASE, OLD and HEAD follow one another. */
const probe: CommitProbe = {
  // The id made of e is well formed but absent, so it gets past the check of its shape and fails
  // here.
  exists: commit => commit !== 'e'.repeat(40),
  resolve: commit => commit,
  // Comparing text is enough: a sorts before b and b before c. A commit counts as its own
  // ancestor, except FOREIGN, which is related to nothing.
  isAncestor: (ancestor, commit) =>
    commit !== FOREIGN && ancestor !== FOREIGN && ancestor <= commit,
};

// The rows follow the order of the checks. HEAD in capitals is recognised because the input is
// lowercased first, while a branch name is refused for its shape. A failed fetch matters only
// together with a merge base: with a null sha there is nothing to distrust, and the anchor holds.
test.each([
  [HEAD.toUpperCase(), { sha: BASE, fetchFailed: false }, { effective: true, upToDate: true }],
  ['main', { sha: BASE, fetchFailed: false }, { reason: 'unknown-commit' }],
  ['e'.repeat(40), { sha: BASE, fetchFailed: false }, { reason: 'unknown-commit' }],
  [FOREIGN, { sha: BASE, fetchFailed: false }, { reason: 'not-an-ancestor' }],
  [OLD, { sha: BASE, fetchFailed: true }, { reason: 'base-untrusted' }],
  [OLD, { sha: null, fetchFailed: true }, { effective: true }],
  [BASE, { sha: OLD, fetchFailed: false }, { reason: 'behind-merge-base' }],
  [OLD, { sha: BASE, fetchFailed: false }, { effective: true }],
])('since %s with the merge base %j: %j', (since, mergeBase, expected) => {
  const { incremental, diffBase } = resolveIncrementalAnchor(since, HEAD, probe, mergeBase);
  expect(incremental).toMatchObject(expected);
  // OLD is the starting commit in the rows that are effective and not up to date, so it is the one
  // diff base to expect.
  expect(diffBase).toBe(incremental.effective && !incremental.upToDate ? OLD : undefined);
});

test('a new part that does not fit the whole narrows nothing', () => {
  // Extra header lines go in before the file names, where git puts those of a rename.
  const diff = (path: string, more = '') =>
    Buffer.from(
      `diff --git a/${path} b/${path}\n${more}--- a/${path}\n+++ b/${path}\n@@ -1 +1 @@\n-a\n+b\n`,
    );
  const whole = Buffer.concat([diff('a'), diff('b')]);
  expect(selectNarrowing(whole, diff('b'))?.touched).toEqual(new Set(['b']));
  expect(selectNarrowing(whole, diff('c'))).toBeUndefined();
  // The path is known to the whole, but there it is no rename, so the two do not describe the same
  // change.
  expect(selectNarrowing(whole, diff('a', 'rename from x\nrename to a\n'))).toBeUndefined();
  // The byte 0xff never occurs in UTF-8, so strict decoding fails even though the section before
  // it fits.
  expect(selectNarrowing(whole, Buffer.concat([diff('b'), Buffer.from([0xff])]))).toBeUndefined();
  expect(selectNarrowing(whole, Buffer.alloc(0))).toBeUndefined();
});

test('files that import a changed one are found, also through their package', () => {
  const source = `import { a } from "../lib/x";
import './side.js'; const b = await import( 'pkg/sub' ); const c = require("c");
export * from '../lib/x'`;
  // The order is that of the patterns, not of the text: both uses of from come first and count
  // once.
  expect(scanImportSpecifiers(source)).toEqual(['../lib/x', './side.js', 'pkg/sub', 'c']);
  expect(candidatesFor('lib/x')).toEqual(expect.arrayContaining(['lib/x.ts', 'lib/x/index.ts']));
  expect(candidatesFor('lib/x.js')).toEqual(['lib/x.js', 'lib/x.ts', 'lib/x.tsx']);

  home.write('package.json', { name: 'root' });
  home.write('packages/core/package.json', { name: '@app/core' });
  // A manifest without a name does not end the search, so the files beside it belong to
  // packages/core.
  home.write('packages/core/src/nameless/package.json', {});
  home.write('app/main.ts', "import { x } from '@app/core/nameless/x';");
  home.write('app/other.ts', "import { x } from 'elsewhere';");
  const changed = 'packages/core/src/nameless/x.ts';
  const readFile = containedWorktreeReader(home.project);
  const candidates = ['app/main.ts', 'app/other.ts', 'app/missing.ts'];
  const packages = discoverWorkspacePackages([changed, ...candidates], readFile);
  expect(packages).toEqual([
    { name: '@app/core', dir: 'packages/core' },
    { name: 'root', dir: '' },
  ]);
  // The specifier loses its package name, which leaves nameless/x; below packages/core/src and
  // with .ts added, that is the changed file. The candidate that does not exist is passed over.
  expect(dependentsOfChanged(new Set([changed]), candidates, readFile, packages)).toEqual([
    { path: 'app/main.ts', importsChanged: [changed] },
  ]);
});

test('a link in the tree opens nothing outside', () => {
  home.write(join(home.home, 'secret'), 'x');
  symlinkSync(home.home, join(home.project, 'out'));
  const readFile = containedWorktreeReader(home.project);
  // The first path leaves through the link, the second through its dots; both must read as absent.
  expect([readFile('out/secret'), readFile('../home/secret')]).toEqual([undefined, undefined]);
});

// Pairs on either side of a limit: 50 changed of 100 lines is heavy and 49 is not, yet 400 of 5000
// is heavy at a ratio of only 0.08. A file of 79 lines is not heavy even when all of it changed,
// and an emptied one gets the ratio 0 instead of a division by zero.
test.each([
  [100, 100, 50, false, 'source', { rewriteRatio: 0.5, heavy: true }],
  [100, 100, 49, false, 'source', { rewriteRatio: 0.49, heavy: false }],
  [5_000, 5_000, 400, false, 'source', { rewriteRatio: 0.08, heavy: true }],
  [79, 100, 100, false, 'source', { heavy: false }],
  [500, 0, 500, false, 'source', { rewriteRatio: 0, heavy: false }],
  [500, 500, 500, true, 'source', { heavy: false }],
  [500, 500, 500, false, 'test', { heavy: false }],
])(
  '%i lines, then %i, %i changed, binary %s, %s: %j',
  (before, after, changed, binary, kind, heavy) => {
    expect(classifyHeavy(before, after, changed, binary, kind)).toMatchObject(heavy);
  },
);

// Inside a hunk, "--- a/x" is a removed line that itself starts with dashes, hence two deletions.
// The change of mode has no hunk but still counts as a file.
test('only lines of hunks are counted', () => {
  const diff = `diff --git a/run b/run
old mode 100644
diff --git a/b b/b
--- a/b
+++ b/b
@@ -1,2 +1 @@
--- a/x
-y
+z
\\ No newline at end of file
`;
  expect(computeDiffStats(diff)).toEqual({ additions: 1, deletions: 2, changedFiles: 2 });
});
