/*
 * Pins down the helpers that the checks of a review are made of, mostly as tables of input and
 * expected result. The cases that touch the disk work in a home made anew for each test: they
 * write files, links or a git index there, call one helper and look at what it returns or leaves
 * behind. Many of them fix the line between "nothing found" and "could not be told", which reports
 * must not mix up. Others make sure that links, odd names and foreign settings do not lead a
 * helper out of its folder or change its verdict.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { mkdirSync, readdirSync, readlinkSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createTestHome, type TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { parseDiff } from '../diff/diffParser.ts';
import { extractHunkPatch, gitApply, listHunks, parseAddedLines } from '../diff/hunks.ts';
import { linkDependencies, removeUnownedNodeModules } from '../trees/dependencyLinks.ts';
import {
  ignoreSourcesOf,
  isIgnoredByIntent,
  trackedIgnoreSources,
} from '../trees/ignoreSources.ts';
import { dependencyNote } from '../trees/scratchTrees.ts';
import { compareArms, envPrefix, extractCaptures, readCapped } from './abDrive.ts';
import { scanLineDelimiters, viewCode } from './codeView.ts';
import {
  codeSpans,
  extractTestPlanSection,
  observedTestCounts,
  ruleCount,
  rulePath,
} from './describedTests.ts';
import { classifyProbeRun, planTestEfficacy } from './efficacy.ts';
import { ForeignCommandRunner, mayMisleadNpm } from './foreignCommand.ts';
import { pathTool } from './linters.ts';
import { anthropicMessage, chunksFor, replyProblem } from './mockModel.ts';
import { isRemovableStatement, selectMutants } from './mutants.ts';
import { listCommands, scopeNpmRepository } from './npmToolchain.ts';
import { probeTargetEscapes, safeRmWithin } from './probeTree.ts';
import {
  mountRootFor,
  refuseUnsandboxedPhase,
  reviewSandboxImage,
  sandboxPolicy,
  sandboxVerdict,
} from './reviewSandbox.ts';
import { failingFilesOf, trimOutput, unresolvedWorkspaceDeps } from './runnerOutput.ts';
import { buildNote, firstLineOf, parseFindings, runTool } from './scriptLint.ts';
import { expressionsOf, stripQuoted } from './shellScan.ts';
import { findInjections } from './workflowScripts.ts';
import { buildSetFor, reverseDependencyClosure, workspaceDirFor } from './workspacePackages.ts';

useTestHome();
let home: TestHome;

// Removal is registered right after creation, so it also happens when the test fails, and no file
// or link reaches the next one.
beforeEach(() => {
  home = createTestHome();
  onTestFinished(home.remove);
});

test.each([
  ['packages/legacy/src/a', undefined],
  ['./packages/core/src/a', 'packages/core'],
  ['packages/core/sub/x', 'packages/core/sub'],
  ['README.md', undefined],
])('%s belongs to %s', (path, dir) => {
  // The negated glob takes legacy out again, and the deeper `packages/core/sub` wins over
  // `packages/core` for a path that both cover.
  const globs = ['packages/*', '!packages/legacy', 'packages/core/sub'];
  expect(workspaceDirFor(path, globs)).toBe(dir);
});

test('what relies on a change is built behind what it needs, also in a circle', () => {
  const member = (name: string, ...deps: string[]) => ({ dir: name, name, scripts: [], deps });
  // Here a needs b and b needs c, while d stands alone. A change in b affects a and b; building
  // them also takes c, which has to come first. In the circle of a and b there is no right order,
  // but the walk must still end and name each once.
  const chain = [member('a', 'b'), member('b', 'c'), member('c'), member('d')];
  expect(reverseDependencyClosure(['b'], chain)).toEqual(['a', 'b']);
  expect(buildSetFor(['b'], chain)).toEqual(['c', 'b', 'a']);
  expect(buildSetFor(['a'], [member('a', 'b'), member('b', 'a')])).toEqual(['b', 'a']);
});

// Columns: status and output before, the same after, then the expected differences and the
// expected sameness. Two equal failures land among what is the same, with a remark that they prove
// nothing, since the command may not have reached the changed code.
test.each([
  [
    'both fail',
    [1, 'no tsx'],
    [1, 'no tsx'],
    [],
    ['`x` has failed in both trees, which proves nothing: "no tsx"'],
  ],
  ['nothing changes', [0, 'page 2'], [0, 'page 2'], [], ['`x` gives the same: "page 2"']],
  ['only one fails', [0, 'a'], [1, 'b'], ['status of `x`: 0 → 1', 'output of `x`: "a" → "b"'], []],
  [
    'both fail in their ways',
    [1, 'a'],
    [1, 'b'],
    ['output of `x`, which has failed in both trees: "a" → "b"'],
    [],
  ],
] as const)('before and after a change: %s', (_, before, after, differs, same) => {
  expect(compareArms(arm(before), arm(after))).toEqual({ differs, same });
});

test('a difference late in a long output is shown, and not what stands before it', () => {
  // The differing digit sits behind 20,000 dots, so a message that showed just the start of both
  // outputs would print two equal texts. The length limit makes sure that the rest is not shown
  // along with it.
  const output = (value: string) => `${'.'.repeat(20_000)}total ${value}${'.'.repeat(20_000)}`;
  const { differs } = compareArms(arm([0, output('7')]), arm([0, output('8')]));
  expect(differs).toEqual([expect.stringMatching(/total 7.* → .*total 8/)]);
  expect(differs[0]!.length).toBeLessThan(1_100);
});

/**
 * One command `x` and nothing else, so a reported difference can come only from its status or its
 * output.
 */
const arm = ([status, output]: readonly [number, string]) => ({
  commands: [{ command: 'x', status, output }],
  captures: {},
  files: {},
  problems: [],
});

test('the test with which npm begins a package is none', () => {
  // The text `npm init` writes. Run as a real test it would fail in each fresh package, so it must
  // not be listed.
  const placeholder = 'echo "Error: no test specified" && exit 1';
  home.write('package.json', { name: 'x', scripts: { build: 'tsc', test: placeholder } });
  const scope = scopeNpmRepository(home.project, [{ path: 'a.ts', kind: 'source' }])!;
  expect(listCommands(scope, 'build', scope.buildSet)).toEqual(['npm run build']);
  expect(listCommands(scope, 'test', scope.testSet)).toEqual([]);
  // The lock file of another package manager takes the repository out of npm's hands: no scope
  // comes back, which `BuildTestRun` answers with `handOff`.
  home.write('pnpm-lock.yaml', '');
  expect(scopeNpmRepository(home.project, [{ path: 'a.ts', kind: 'source' }])).toBeUndefined();
});

test('scripts of the root run when no member has them, and for code that belongs to none', () => {
  const test = { test: 'vitest run' };
  home.write('package.json', { workspaces: ['packages/*'], scripts: { build: 'tsc', ...test } });
  // `own` has both scripts, while `bare` lacks a test. For `bare` the test of the root therefore
  // steps in, and the build does not.
  home.write('packages/own/package.json', { name: 'own', scripts: { build: 'tsc', ...test } });
  home.write('packages/bare/package.json', { name: 'bare', scripts: { build: 'tsc' } });
  // Lists builds before tests, in the order in which the step runs them. Markdown files are marked
  // as docs, and the README below adds no command of the root.
  const list = (...paths: string[]) => {
    const files = paths.map(path => ({
      path,
      kind: path.endsWith('.md') ? ('docs' as const) : ('source' as const),
    }));
    const scope = scopeNpmRepository(home.project, files)!;
    return [
      ...listCommands(scope, 'build', scope.buildSet),
      ...listCommands(scope, 'test', scope.testSet),
    ];
  };
  const own = ['npm run build --workspace packages/own', 'npm test --workspace packages/own'];
  expect(list('packages/own/a.ts', 'README.md')).toEqual(own);
  expect(list('packages/bare/a.ts')).toEqual([
    'npm run build --workspace packages/bare',
    'npm test',
  ]);
  const [build = '', tests = ''] = own;
  // `tools/b.ts` lies in no member, so the scripts of the root join those of `own`.
  expect(list('packages/own/a.ts', 'tools/b.ts')).toEqual([
    build,
    'npm run build',
    tests,
    'npm test',
  ]);
});

// A file counts when the line marks it as failed. The third row is a position in a stack trace,
// with line and column, and must not count. The last one has colours, a project name and an
// absolute path: the colours and the root `/p` go, and the project stays as the prefix `cli::`.
test.each([
  [' FAIL  src/a.test.mjs > x', ['src/a.test.mjs']],
  [' ❯ src/b.test.cts (3 tests | 1 failed)', ['src/b.test.cts']],
  [' ❯ src/b.test.cts:3:4', []],
  ['\u001b[31m FAIL \u001b[39m |cli| /p/src/d.spec.mjs', ['cli::src/d.spec.mjs']],
])('failing files of %j', (output, files) => {
  expect(failingFilesOf(output, '/p')).toEqual(files);
});

test('output is cut in the middle, but for what explains a failure', () => {
  // Exactly at the limit nothing is cut.
  expect(trimOutput('x'.repeat(16_000))).toHaveLength(16_000);
  const lines = `${'x'.repeat(9_000)}\nError: Cannot find module '@a/b/c.js'\n${'y'.repeat(20_000)}`;
  const trimmed = trimOutput(lines);
  expect(trimmed).toContain('module-resolution errors and runner summaries kept');
  expect(unresolvedWorkspaceDeps(trimmed, [{ name: '@a/b' }])).toEqual(['@a/b']);
});

test('the stricter word on containers counts, and none of a file', () => {
  const env = (value: string) => ({ TARN_REVIEW_SANDBOX: value });
  // The last argument answers whether a variable was set by a file. When it says yes, the variable
  // is ignored and the setting decides, as in the cases with `() => true`.
  const fromUser = () => false;
  // The stricter side wins wherever it stands. A word that is not known, like `strict`, has no
  // effect, so the result is `off`.
  expect(sandboxPolicy(env('off'), 'required', fromUser)).toBe('required');
  expect(sandboxPolicy(env('required'), ' Auto ', fromUser)).toBe('required');
  expect(sandboxPolicy(env('strict'), undefined, fromUser)).toBe('off');
  expect(sandboxPolicy(env('required'), 'auto', () => true)).toBe('auto');
  expect(reviewSandboxImage({ TARN_REVIEW_SANDBOX_IMAGE: 'x' }, 'y', () => true)).toBe('y');
  // With `required` there is no falling back: already inside a sandbox and with no container
  // program found, the verdict is a refusal with its reason.
  const required = sandboxVerdict('required', { SANDBOX: '1' }, () => undefined);
  expect(required).toMatchObject({
    kind: 'refused',
    reason: expect.stringContaining('itself sandboxed'),
  });
  const container = { kind: 'container', runtime: 'docker' } as const;
  // The same situation under two policies: `required` gives a refusal that names the folder,
  // `auto` lets the phase go on.
  expect(refuseUnsandboxedPhase('/p', container, () => undefined, 'required')).toContain('(/p)');
  expect(refuseUnsandboxedPhase('/p', container, () => undefined, 'auto')).toBeUndefined();
});

test('only what lies in the folder of reviews is mounted, and not through a link', () => {
  // The tree holds a `.tarn/tmp` of its own, so the innermost one must be picked for a path below
  // it. The project itself lies in none and gets no mount.
  const tree = join(home.project, '.tarn/tmp/review-pr-7');
  mkdirSync(join(tree, '.tarn/tmp/x'), { recursive: true });
  expect(mountRootFor(join(tree, 'src'))).toBe(join(home.project, '.tarn/tmp'));
  expect(mountRootFor(join(tree, '.tarn/tmp/x'))).toBe(join(tree, '.tarn/tmp'));
  expect(mountRootFor(home.project)).toBeUndefined();
  mkdirSync(join(home.project, 'b'));
  // The path looks right, but reaches the folder through a link, and so is turned down.
  symlinkSync(join(home.project, '.tarn'), join(home.project, 'b/.tarn'));
  expect(mountRootFor(join(home.project, 'b/.tarn/tmp/review-pr-7'))).toBeUndefined();
});

test('a command ends in time, with all that it has started', async () => {
  const runner = new ForeignCommandRunner(home.project);
  // The shell prints its process id, ignores TERM and waits for a child that would sleep for ten
  // minutes. A polite signal alone would therefore leave both alive.
  const run = await runner.run({
    command: 'echo $$; trap "" TERM; sleep 600 & wait',
    directory: home.project,
    timeoutMs: 300,
  });
  expect(run).toMatchObject({ timedOut: true, exitCode: null });
  // A negative id addresses the whole process group, and signal 0 only asks whether it exists.
  // ESRCH means that no member is left, the sleeping child included.
  expect(() => process.kill(-Number(run.output.trim()), 0)).toThrow('ESRCH');
});

// Case does not matter, but place and form do: a workflow must lie in the folder of workflows, and
// a Dockerfile must begin with that name. Scripts for zsh get no tool.
test.each([
  ['.github/workflows/ci.yml', 'actionlint'],
  ['sub/.GitHub/Workflows/Release.YML', 'actionlint'],
  ['.github/ci.yml', undefined],
  ['Dockerfile.dev', 'hadolint'],
  ['my-dockerfile', undefined],
  ['run.SH', 'shellcheck'],
  ['run.zsh', undefined],
])('%s is checked by %s', (path, tool) => {
  expect(pathTool(path)).toBe(tool);
});

test('output that can not be read is no clean file', () => {
  // An empty list means checked without findings, undefined means that the output could not be
  // read. Callers must keep the two apart, or a crashed tool would look like a good result.
  expect(parseFindings('shellcheck', '{"comments":[]}')).toEqual([]);
  expect(parseFindings('hadolint', 'not json')).toBeUndefined();
  expect(parseFindings('shellcheck', '{"comments":[{"line":0},{"line":2,"code":2086}]}')).toEqual([
    { line: 2, code: 'SC2086', level: 'warning', message: '' },
  ]);
  // One file was linted and one was not; the note has to count them apart.
  expect(buildNote([{ tool: 'shellcheck' }], [{ tool: 'hadolint' }], [], [], 0)).toBe(
    'Linted 1 file(s); 0 finding(s) on changed lines. 1 file(s) not checked (hadolint) — report as unreviewed, not clean.',
  );
  home.write('a.sh', '#!/bin/sh\nx');
  // A link is not followed, even to a script beside it. The last path treats a file as a folder,
  // which is reported as missing and does not throw.
  symlinkSync('a.sh', join(home.project, 'link.sh'));
  expect(firstLineOf(join(home.project, 'a.sh'))).toEqual({ kind: 'line', text: '#!/bin/sh' });
  expect(firstLineOf(join(home.project, 'link.sh'))).toEqual({ kind: 'irregular' });
  expect(firstLineOf(join(home.project, 'a.sh/b'))).toEqual({ kind: 'missing' });
});

test('code of a shell is told from texts and comments', () => {
  // The quoted `#` starts no comment, the bare one after a space does. What remains is `echo` with
  // the space before the text and the one behind it.
  expect(stripQuoted('echo "a # b" # c')).toMatchObject({ live: 'echo  ', open: undefined });
  // Inside a word `#` is an ordinary character. The quote left open is handed back, and the next
  // line takes it as second argument to go on inside the text.
  expect(stripQuoted("a#b 'c")).toMatchObject({ live: 'a#b ', open: "'" });
  expect(stripQuoted("still' d", "'").live).toBe(' d');
  // The dash is kept because `<<-` lets tabs stand before the closing word, which decides where
  // the text ends.
  expect(stripQuoted("cat <<-'EOF' > x").heredocs).toEqual([{ word: 'EOF', dash: true }]);
  // Equal expressions are listed once. Where a second opening comes before the first is closed,
  // the inner one counts, and an opening without an end yields nothing.
  expect(expressionsOf('${{ a }} and ${{ a }}', '${{ x ${{ y }}', '${{')).toEqual([
    '${{ a }}',
    '${{ y }}',
  ]);
});

// Each row is one line of a workflow script, with the number of findings. Expressions are filled
// in before the shell reads the line, so quotes around them give no protection. Spelling a field
// with brackets or other capitals, or passing the whole event through `toJSON`, changes nothing. A
// commit hash can't carry foreign text.
test.each([
  ['echo "${{ github.event.issue.title }}"', 1],
  ['echo ${{ github.head_ref }}', 1],
  ['echo "${{ github.event.commits[0].message }}"', 1],
  ["echo ${{ github['event'].issue['Title'] }}", 1],
  ["echo '${{ toJSON(github.event) }}'", 1],
  ['echo ok # ${{ github.event.issue.title }}', 0],
  // Its second line is no comment any more.
  ['echo ok # ${{ github.event.issue.body }}', 1],
  ['echo ${{ github.sha }}', 0],
])('foreign text in %j', (command, count) => {
  const text = `jobs:\n  a:\n    steps:\n      - run: |\n          ${command}\n`;
  const findings = findInjections(text)!;
  expect(findings).toHaveLength(count);
  if (count > 0) expect(findings[0]!.line).toBe(5);
});

test('a quote in a text for a program hides nothing behind it', () => {
  const lines = ['cat <<EOF', "don't", 'EOF', "echo 'a # ${{ github.head_ref }}'"];
  const text = `jobs:\n  a:\n    steps:\n      - run: |\n${lines.map(it => `          ${it}\n`).join('')}`;
  expect(findInjections(text)).toMatchObject([{ line: 8 }]);
});

/**
 * A rename with two hunks. The first changes a line without a newline at its end, the second adds
 * `d` between two lines of context.
 */
const MOVED = `diff --git a/old.ts b/new.ts
similarity index 90%
rename from old.ts
rename to new.ts
index 1..2 100644
--- a/old.ts
+++ b/new.ts
@@ -1 +1 @@
-a
+b
\\ No newline at end of file
@@ -3,2 +3,3 @@
 c
+d
 e
`;

test('one hunk can be taken back on its own', () => {
  const [file] = parseDiff(MOVED);
  expect(listHunks(MOVED)).toMatchObject([
    { id: 'new.ts:1', addedLines: 1, removedLines: 1 },
    { id: 'new.ts:2', addedLines: 1, removedLines: 0 },
  ]);
  // Both sides carry the new name, so taking the hunk back changes the content and leaves the
  // rename alone. The marker for the missing newline has to come along, as git would otherwise
  // look for a line that ends in one.
  expect(extractHunkPatch(MOVED, file!, 1)).toBe(
    'diff --git a/new.ts b/new.ts\n--- a/new.ts\n+++ b/new.ts\n@@ -1 +1 @@\n-a\n+b\n\\ No newline at end of file\n',
  );
  expect(parseAddedLines(MOVED).get('new.ts')).toEqual([1, 4]);
  // The file begins with `1` and not with the `b` of the first hunk, so this works only if the
  // second patch stands on its own.
  home.write('new.ts', '1\n2\nc\nd\ne\n');
  expect(gitApply(home.project, ['--reverse'], extractHunkPatch(MOVED, file!, 2))).toMatchObject({
    status: 0,
  });
  expect(home.read('new.ts')).toBe('1\n2\nc\ne\n');
});

test('only whole statements are left out', () => {
  // Left alone are the field, the declaration, the line with two statements and the call spread
  // over two lines, since dropping one of those lines breaks the code or removes more than one
  // step. Brackets and semicolons in texts, templates and comments must not confuse the reading,
  // as in `second` and `fourth`.
  const lines = [
    'class A {',
    '  field = call();',
    '}',
    'function f() {',
    '  first(a);',
    '  a(); b();',
    '  const c = 1;',
    '  second(`${x}}`, ";");',
    '  third(',
    '    x);',
    '  await fourth(a); // why; not',
    '}',
  ];
  const code = viewCode(lines);
  const removable = lines.flatMap((_, index) =>
    isRemovableStatement(lines, code, index) ? [index] : [],
  );
  expect(removable).toEqual([4, 7, 10]);
  // Closes what it has not opened, so the line can't be judged by itself.
  expect(scanLineDelimiters('})')).toBeUndefined();
  const file = (path: string) => ({ path, content: lines.join('\n'), added: [5, 8, 11] });
  // With room for three, the files take turns: the first line of each comes before the second line
  // of `a.ts`. Markdown gives none.
  expect(selectMutants([file('a.ts'), file('b.ts'), file('c.md')], 3)).toEqual([
    { file: 'a.ts', line: 5 },
    { file: 'b.ts', line: 5 },
    { file: 'a.ts', line: 8 },
  ]);
});

test('a test that did not run proves nothing', () => {
  // Imitates the report of a test runner for one file: a status for the file and one for each test
  // in it.
  const result = (status: string, ...tests: string[]) => [
    {
      name: join(home.project, 'a.test.ts'),
      status,
      assertionResults: tests.map(it => ({ status: it })),
    },
  ];
  const classify = (results: unknown) =>
    classifyProbeRun(results, home.project, 'a.test.ts').verdict;
  // One passing test is enough for `inert` when none fails, and one failing test makes it `gated`.
  // A file that failed without a single test, or had just skipped ones, has shown nothing in
  // either direction.
  expect(classify(result('passed', 'passed', 'skipped'))).toBe('inert');
  expect(classify(result('failed', 'passed', 'failed'))).toBe('gated');
  expect(classify(result('failed'))).toBe('inconclusive');
  expect(classify(result('passed', 'skipped'))).toBe('inconclusive');
  expect(classify(undefined)).toBe('inconclusive');
  const files = [
    { path: 'a.test.ts', kind: 'test' },
    { path: 'x/fixtures/a.ts', kind: 'source' },
  ];
  expect(planTestEfficacy(files as never, ['packages/*'])).toEqual({
    unreachable: ['a.test.ts'],
    probes: [],
    revert: [],
  });
});

test('nothing is written or removed through a link', () => {
  home.write('outside/x', 'mine');
  home.write('tree/a/b', '1');
  symlinkSync('../outside', join(home.project, 'tree/link'));
  const tree = join(home.project, 'tree');
  // `new/x` does not exist yet and is still fine, because a probe may create files. What counts is
  // whether the way there passes a link or leaves the tree.
  expect(['a/b', 'new/x', 'link/x', '../outside'].map(it => probeTargetEscapes(tree, it))).toEqual([
    false,
    false,
    true,
    true,
  ]);
  // Refused although it would end inside the tree: a parent reference is rejected by its form,
  // before anything is resolved.
  expect(() => safeRmWithin(tree, 'a/../b')).toThrow('parent reference');
  expect(() => safeRmWithin(tree, 'link/x')).toThrow('ancestor link is a symlink');
  // A link as the last part may go, since removing it does not touch its target. The file read
  // next proves that.
  safeRmWithin(tree, 'link');
  expect(home.read('outside/x')).toBe('mine');
});

test('a tree borrows packages, but has members of its own', () => {
  home.write('from/package.json', { workspaces: ['packages/*'] });
  home.write('from/packages/a/package.json', { name: '@t/a' });
  home.write('from/node_modules/x/index.js', '');
  home.write('from/node_modules/.vite/cache', '');
  mkdirSync(join(home.project, 'from/node_modules/@t'));
  symlinkSync('../../packages/a', join(home.project, 'from/node_modules/@t/a'));
  symlinkSync(home.home, join(home.project, 'from/node_modules/foreign'));
  const tree = join(home.project, 'tree');
  // The unusual capitals are there because some file systems do not tell them from `node_modules`.
  home.write('tree/packages/a/Node_Modules/evil/index.js', '');
  const tally = { failed: 0 };
  removeUnownedNodeModules(tree, [], tally);
  expect(tally.failed).toBe(0);
  expect(linkDependencies(join(home.project, 'from'), tree)).toEqual({ linked: 2, failed: 1 });
  expect(readlinkSync(join(tree, 'node_modules/@t/a'))).toBe(join(tree, 'packages/a'));
  expect(readlinkSync(join(tree, 'node_modules/x'))).toBe(
    join(home.project, 'from/node_modules/x'),
  );
  // A link out of the tree can't be searched for packages, so it counts as a failure. `tally` is
  // handed on from before, and so goes from 0 to 1.
  symlinkSync(home.home, join(tree, 'out'));
  removeUnownedNodeModules(tree, [], tally);
  expect(tally.failed).toBe(1);
  expect(dependencyNote({ linked: 0, failed: 3 })).toMatch(
    /^ 0 dependencies linked in, 3 could not be — so/,
  );
});

test('no name of a package leads a link out of its tree', () => {
  home.write('outside/package.json', { name: 'outside' });
  // Three ways out at once: a workspace glob with a parent reference, a package name made of
  // parent references, and links in both trees that lead to `outside`.
  home.write('from/package.json', { workspaces: ['packages/*', '../outside', 'linked'] });
  home.write('from/packages/a/package.json', { name: '../../../outside/evil' });
  home.write('from/packages/a/node_modules/x/index.js', '');
  // Makes the folder `tree/packages`, which must exist before a link can be put into it.
  home.write('tree/packages/keep', '');
  home.write('outside/node_modules/y/index.js', '');
  symlinkSync('../../outside', join(home.project, 'from/packages/b'));
  symlinkSync('../../outside', join(home.project, 'tree/packages/a'));
  const farm = linkDependencies(join(home.project, 'from'), join(home.project, 'tree'));
  expect(farm).toEqual({ linked: 1, failed: 2 });
  // The listing is compared in full, so a stray link or folder made in `outside` would be noticed.
  expect(readdirSync(join(home.project, 'outside'))).toEqual(['node_modules', 'package.json']);
});

test('who ignores a file is known', () => {
  home.write('.gitignore', 'made.txt\n');
  home.git('add', '.');
  home.write('.git/info/exclude', 'mine.txt\n');
  // `a.txt` matches no rule and is absent from the map, which is why two entries remain for three
  // paths.
  const rules = ignoreSourcesOf(home.project, ['made.txt', 'node_modules/x', 'a.txt'])!;
  expect(rules.get('made.txt')).toEqual({ source: '.gitignore', pattern: 'made.txt' });
  expect(rules.get('node_modules/x')?.pattern).toBe('node_modules/');
  expect(rules.size).toBe(2);
  // Paths outside the project are left out and cause no error.
  expect(trackedIgnoreSources(home.project, ['../x', '/etc/x'])).toEqual(new Set());
  // `mine.txt` is ignored as well, but by the private exclude file of one clone, which says
  // nothing about what the project intends.
  const ignored = ['made.txt', 'dist/x', 'mine.txt'].map(it => isIgnoredByIntent(home.project, it));
  expect(ignored).toEqual([true, true, false]);
});

test('the plan for tests is a section of the description', () => {
  const section = extractTestPlanSection(
    '```\n## Test plan\n```\n\n## Test Plan\n\n### Steps\n\n`$ npm test # all`\n\n~~~\n# no heading\n```\nsrc/a.ts\n~~~\n\n## Else\n',
  );
  expect(section).toMatchObject({
    heading: '## Test Plan',
    content: expect.stringMatching(/^### Steps[\s\S]*~~~$/),
  });
  // Lines of code blocks come first, then inline code, which loses its `$` prompt and its trailing
  // comment.
  expect(codeSpans(section!.content)).toEqual(['# no heading', 'src/a.ts', 'npm test']);
  // A line in bold serves as a heading too, and the next such line ends the section.
  expect(extractTestPlanSection('**Test plan**\n\na\n\n**Notes**\n\nb')?.content).toBe('a');
});

test('claims are compared with what was seen', () => {
  // Two summaries in one output: 41 and 3 passed tests make 44. Failed tests and totals are not
  // added, and the output without a summary gives no count of its own.
  const output = '\u001b[1mTests: 1 failed, 41 passed, 42 total\n Tests  3 passed (3)\n';
  const counts = observedTestCounts({ test: [{ output }, { output: 'x' }] as never });
  expect(counts).toEqual([44]);
  // One matching count suffices. With no count at all the claim is unchecked, which is not the
  // same as wrong.
  expect(ruleCount('ran 41 tests', [41, 7]).verdict).toBe('reproduces');
  expect(ruleCount('ran 41 tests', [40])).toMatchObject({
    verdict: 'differs',
    observed: '40 passed',
  });
  expect(ruleCount('ran 41 tests', []).verdict).toBe('unchecked');
  home.write('a.ts', '');
  // `b.ts` is not on the disk, but the given set knows it, so the claim holds. `../x` is outside
  // the project and is not looked up, whereas `gone.ts` is inside and missing.
  const verdicts = ['b.ts', './a.ts', '../x', 'gone.ts'].map(
    path => rulePath(path, home.project, new Set(['b.ts'])).verdict,
  );
  expect(verdicts).toEqual(['reproduces', 'reproduces', 'unchecked', 'contradicted']);
});

test('what a scenario gives is cut, and no pipe holds it up', () => {
  expect(
    extractCaptures(`id=${'x'.repeat(5_000)}`, [{ name: 'id', re: /id=(\w+)/g }])['id'],
  ).toMatch(/^x{1000}\.\.\. \[truncated, 5000 characters total\]$/);
  // A pattern without a match gives null and keeps its name, so a missing value can be told from
  // an empty one.
  expect(extractCaptures('a', [{ name: 'b', re: /b/ }])).toEqual({ b: null });
  const pipe = join(home.project, 'pipe');
  // Opening a pipe that nobody writes to would normally block, and the test would hang here.
  execFileSync('mkfifo', [pipe]);
  expect(readCapped(pipe, 9)).toEqual({ overflow: false, text: '' });
  writeFileSync(join(home.project, 'long'), 'x'.repeat(10));
  // Ten characters against a limit of nine: the overflow is reported, and no part of the text is
  // given.
  expect(readCapped(join(home.project, 'long'), 9)).toEqual({ overflow: true, text: '' });
  // The name would become part of a shell line, where the semicolon would start a command of its
  // own.
  expect(() => envPrefix('a;touch x', '/p')).toThrow('letters and digits');
});

test('the stand-in speaks as models do', () => {
  expect(chunksFor({ text: 'x'.repeat(100) })).toHaveLength(5);
  // An empty text still yields chunks, so a client that reads a stream gets to see a reply.
  expect(chunksFor({ text: '' })).toHaveLength(2);
  expect(replyProblem({ status: 200, text: 5 })).toBeUndefined();
  expect(replyProblem({ tool: '' })).toContain('tool name');
  expect(replyProblem(undefined)).toContain('returned undefined');
  expect(anthropicMessage({ tool: 'look' })).toMatchObject({ stop_reason: 'tool_use' });
});

/**
 * When the program is not installed, `spawnSync` does not throw but gives null as status, and the
 * test below is skipped.
 */
const hasShellcheck = spawnSync('shellcheck', ['--version']).status === 0;

test.skipIf(!hasShellcheck)('settings beside a script silence nothing', () => {
  home.write('a.sh', '#!/bin/sh\nrm -rf $1\n');
  // A reviewed repository could bring this file along to switch off the checks. The unquoted `$1`
  // must be reported all the same.
  home.write('.shellcheckrc', 'disable=all\n');
  const result = runTool('shellcheck', join(home.project, 'a.sh'));
  expect(result.kind === 'ok' && parseFindings('shellcheck', result.output)).toMatchObject([
    { line: 2, code: 'SC2086', level: 'info' },
  ]);
});

// Another registry alone is accepted, but a proxy or weaker TLS checks are not. Spaces around the
// key and the equals sign, or a quoted key with an escaped letter, must not hide such a setting.
test.each([
  ['registry=https://npm.example/\nsave-exact=true', false],
  ['save-exact=true\nhttps-proxy=http://evil.example', true],
  [' strict-ssl = false', true],
  ['"\\u0070roxy"=http://evil.example', true],
])('the settings %j could take the token of the user from npm: %s', (settings, mayMislead) => {
  expect(mayMisleadNpm(settings)).toBe(mayMislead);
});
