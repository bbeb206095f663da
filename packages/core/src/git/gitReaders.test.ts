/*
 * Checks the readers of status, diffs and log in two ways: the parsers get handwritten git output,
 * and the fetching functions run against real repositories. The repository tests show that
 * surrounding variables, display settings and odd file names do not change what is read. Where
 * there is nothing to read or git may not be asked, the readers answer with null, an empty map or
 * an empty page instead of throwing, and the tests pin down which one it is.
 */
import { chmodSync, existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { createTestHome } from '@tarn-code/testkit/homes/createTestHome';
import { usePreparedHome } from '@tarn-code/testkit/homes/usePreparedHome';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, onTestFinished, test, vi } from 'vitest';
import {
  extractFilePath,
  MAX_FILES,
  parseDeletedFromNameStatus,
  parseGitDiff,
  parseGitNumstat,
} from './diffParser.ts';
import {
  fetchGitDiff,
  fetchGitDiffHunks,
  fetchGitDiffHunksForFile,
  mapWithConcurrency,
  toRepoRelativePath,
} from './gitDiff.ts';
import { fetchGitLog } from './gitLog.ts';
import { isValidRefName, parseRecentBranches } from './refNames.ts';
import {
  getGitWorkingTreeStatus,
  parseStatusBranchLine,
  parseStatusEntries,
} from './workingTreeStatus.ts';

useTestHome();

const createRepository = usePreparedHome(({ git, write }) => {
  write('a.txt', 'one\n');
  git('add', '.');
  git('commit', '--quiet', '-m', 'first');
});

const TRUSTED = { isTrusted: true };

test('a variable of the surrounding process leads to no other repository', async () => {
  const home = createRepository();
  const other = createRepository();
  other.git('checkout', '--quiet', '-b', 'elsewhere');
  // Only this repository has an untracked file and only the other one is on `elsewhere`, so the
  // result tells which of them was read.
  home.write('new.txt', '');
  vi.stubEnv('GIT_DIR', join(other.project, '.git'));
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(await getGitWorkingTreeStatus(home.project)).toMatchObject({
    branch: 'main',
    untracked: 1,
    staged: 0,
    stashCount: 0,
  });
});

test('without trust nothing is read for which git would start a program of the project', async () => {
  const home = createRepository();
  const trace = join(home.home, 'ran');
  // The final `cat` matters: a clean filter must hand the content on, or git would compare an
  // empty file.
  home.write(join(home.home, 'clean.sh'), `#!/bin/sh\ntouch "${trace}"\ncat\n`);
  chmodSync(join(home.home, 'clean.sh'), 0o755);
  home.write('.gitattributes', '*.txt filter=x\n');
  home.git('config', 'filter.x.clean', join(home.home, 'clean.sh'));
  home.write('a.txt', 'two\n');
  const read = (options?: object) =>
    Promise.all([
      getGitWorkingTreeStatus(home.project, options),
      fetchGitDiff(home.project, options),
      fetchGitDiffHunksForFile(home.project, 'a.txt', undefined, options),
    ]);
  // This has to run before the trusted read, which may start the filter and create the trace.
  expect(await read()).toEqual([null, null, null]);
  expect(existsSync(trace)).toBe(false);
  // The two added lines are the new one in `a.txt` and the single line of `.gitattributes`. The
  // latter is untracked, so only one file counts as unstaged.
  expect(await read(TRUSTED)).toEqual([
    expect.objectContaining({ unstaged: 1 }),
    expect.objectContaining({ stats: expect.objectContaining({ linesAdded: 2 }) }),
    expect.objectContaining({ truncated: false }),
  ]);
});

test('one file is found by its name, whatever the name would mean as a pattern', async () => {
  const home = createRepository();
  home.write('1.txt', 'old\n');
  home.write('[0-9].txt', 'old\n');
  home.git('add', '.');
  home.git('commit', '--quiet', '-m', 'second');
  // Read as a pattern, `[0-9].txt` would match `1.txt` too. The different contents show whether
  // the lines of the wrong file got in.
  home.write('1.txt', 'digit\n');
  home.write('[0-9].txt', 'pattern\n');
  home.write('-new.txt', 'x\n');
  // For the user's eyes; programs need the plain form.
  home.git('config', 'diff.mnemonicPrefix', 'true');
  // Colour codes would stand before each `-` and `+`, and mnemonic prefixes would replace the `a/`
  // and `b/` of the headers. The `-c` settings of `runGit` override both.
  home.git('config', 'color.ui', 'always');
  const read = async (path: string) => {
    const diff = await fetchGitDiffHunksForFile(home.project, path);
    return diff?.hunks.flatMap(({ lines }) => lines);
  };
  expect(await read('[0-9].txt')).toEqual(['-old', '+pattern']);
  expect(await read('1.txt')).toEqual(['-old', '+digit']);
  expect(await read('-new.txt')).toEqual(['+x']);
  expect(await read('a.txt')).toBeUndefined();
  expect(await read('../a.txt')).toBeUndefined();
});

test('the summary counts renamed, binary, deleted and new files, and nothing during a rebase', async () => {
  const home = createRepository();
  // The NUL makes git treat these as binary. `moved.txt` becomes text again in the next step, so
  // that its rename has line counts.
  for (const name of ['moved.txt', 'gone.txt', 'ä.bin']) home.write(name, `${name}\n\0`);
  home.write('moved.txt', 'a\nb\nc\nd\n');
  home.git('add', '.');
  home.git('commit', '--quiet', '-m', 'second');
  home.git('mv', 'moved.txt', 'new name.txt');
  rmSync(join(home.project, 'gone.txt'));
  home.write('ä.bin', 'x\0y');
  home.write('fresh.txt', '1\n2\n');
  const diff = await fetchGitDiff(home.project);
  expect(Object.fromEntries(diff?.perFileStats ?? [])).toEqual({
    'new name.txt': { added: 0, removed: 0, isBinary: false, oldPath: 'moved.txt' },
    'gone.txt': expect.objectContaining({ isDeleted: true }),
    'ä.bin': { added: 0, removed: 0, isBinary: true },
    'fresh.txt': { added: 2, removed: 0, isBinary: false, isUntracked: true },
  });
  // No rebase is started; the folder alone is the sign of one.
  home.write('.git/rebase-merge/onto', '');
  expect(await fetchGitDiff(home.project)).toBeNull();
  expect(await fetchGitDiffHunks(home.project)).toEqual(new Map());
});

// Within a hunk, `--- a/no header` is a removed line whose text begins with two dashes. Only the
// counts of the hunk header tell it from a file header.
test('lines that look like headers stay what they are', () => {
  const diff = [
    'diff --git a/x b/x',
    '--- a/x',
    '+++ b/x',
    '@@ -1,3 +1,3 @@ text',
    '--- a/no header',
    '+++ b/no header',
    ' diff --git a/y b/y',
    ' @@ -1 +1 @@',
    '\\ No newline at end of file',
    'diff --git a/z b/z',
    'deleted file mode 100644',
    '--- a/z',
    '+++ /dev/null',
    '@@ -1 +0,0 @@',
    '-last',
    '',
  ].join('\n');
  const { hunks } = parseGitDiff(diff);
  expect([...hunks.keys()]).toEqual(['x', 'z']);
  expect(hunks.get('x')?.[0]).toMatchObject({ oldStart: 1, oldLines: 3, newLines: 3 });
  // One removed, one added and two context lines give the 3 old and 3 new ones; the marker for the
  // missing newline is kept as the fifth.
  expect(hunks.get('x')?.[0]?.lines).toHaveLength(5);
});

// The new path wins, and the old one serves when the new is `/dev/null`. Quoted names hold bytes
// in octal: `\303\244` is the UTF-8 form of ä. Without the `a/` and `b/` prefixes there is no
// path.
test.each([
  [['--- a/old', '+++ b/new\t'], 'new'],
  [['--- "a/t\\303\\244\\"b"', '+++ /dev/null'], 'tä"b'],
  [['rename from x', 'rename to y', '--- a/x', '+++ b/y'], 'y'],
  [['--- old', '+++ new'], null],
  [['index 1..2'], null],
])('the path in %j is %s', (header, path) => {
  expect(extractFilePath(header)).toBe(path);
});

test('figures of git', () => {
  const files = Array.from({ length: MAX_FILES + 5 }, (_, index) => `1\t2\tf${index}\0`).join('');
  const many = parseGitNumstat(files);
  // The total goes on counting beyond the limit, while details are kept for the first `MAX_FILES`
  // files only.
  expect([many.stats.filesCount, many.perFileStats.size]).toEqual([MAX_FILES + 5, MAX_FILES]);
  // A rename leaves the path field empty and puts the old and new names into the next two pieces.
  // Both must be consumed, or the record of `img.png` would be misread.
  expect([...parseGitNumstat('3\t1\t\0old\0new\0-\t-\timg.png\0').perFileStats]).toEqual([
    ['new', { added: 3, removed: 1, isBinary: false, oldPath: 'old' }],
    ['img.png', { added: 0, removed: 0, isBinary: true }],
  ]);
  // `R100` takes two names. Skipping just one would make `c` a status and `D` its path, and the
  // deletion of `d` would be lost.
  expect([...parseDeletedFromNameStatus('M\0a\0R100\0b\0c\0D\0d\0')]).toEqual(['d']);
});

// An upstream that is gone still counts as configured, with nothing ahead.
test.each([
  ['## main...origin/main [ahead 2, behind 1]', { branch: 'main', ahead: 2, behind: 1 }],
  ['## main...origin/main [gone]', { branch: 'main', hasUpstream: true, ahead: 0 }],
  ['## feature', { branch: 'feature', hasUpstream: false }],
  ['## No commits yet on main', { branch: 'main', detached: false }],
  ['## HEAD (no branch)', { branch: null, detached: true }],
])('%s', (line, expected) => {
  expect(parseStatusBranchLine(line)).toMatchObject(expected);
});

test('entries with changes on both sides, conflicts and renames', () => {
  // `RM` counts as staged and as unstaged, and the piece after it is the old name, not an entry.
  // `UU` and `AA` are conflicts only, `!!` counts nowhere, and ` M` brings unstaged to 2.
  const pieces = ['RM new', 'old', 'UU a', 'AA b', '?? c', '!! d', ' M e'];
  expect(parseStatusEntries(pieces)).toEqual({
    staged: 1,
    unstaged: 2,
    untracked: 1,
    conflicted: 2,
  });
});

test.each(['feature/', '.hidden', 'a..b', 'a/.b', 'a./b', 'x.lock', 'a@{1}', 'HEAD', 'a b', ''])(
  'no branch is called "%s"',
  name => {
    expect(isValidRefName(name)).toBe(false);
    // A check that refused every name would fail here.
    expect(isValidRefName('feature/login-form')).toBe(true);
  },
);

test('the branches of the last days', () => {
  const to = (name: string) => `checkout: moving from x to ${name}`;
  // `feature` occurs twice but is listed once, `main` is excluded by the second argument, and
  // `0123abc` looks like a commit rather than a branch.
  const subjects = [to('feature'), 'commit: y', to('main'), to('feature'), to('0123abc')];
  expect(parseRecentBranches(subjects.join('\n'), 'main')).toEqual(['feature']);
});

// The root itself gives null, as no path remains below it. `a/../../x` climbs out although it
// starts inside.
test.each([
  ['../x', null],
  ['a/../../x', null],
  ['\\x', null],
  ['C:x', null],
  ['/r', null],
  ['/r/src/a.c', 'src/a.c'],
  ['/other/a', null],
  ['src/a.c', 'src/a.c'],
])('seen from /r, %s is %s', (path, expected) => {
  expect(toRepoRelativePath('/r', path)).toBe(expected);
});

test('pages of the log', async () => {
  const home = createTestHome();
  onTestFinished(home.remove);
  // A repository without commits has an empty log, which differs from the null for an unknown
  // range below.
  expect(await fetchGitLog(home.project)).toEqual({ entries: [], hasMore: false });
  for (const text of ['one', 'two', 'three']) {
    home.git('commit', '--quiet', '--allow-empty', '-m', text);
  }
  const read = async (options: object) => {
    const page = await fetchGitLog(home.project, options);
    return page && [page.entries.map(({ subject }) => subject), page.hasMore];
  };
  expect(await read({ limit: 2 })).toEqual([['three', 'two'], true]);
  expect(await read({ limit: 2, skip: 2 })).toEqual([['one'], false]);
  expect(await read({ range: 'HEAD~1..HEAD' })).toEqual([['three'], false]);
  // A limit of 0 is raised to 1, and a range that looks like an option is dropped, so the newest
  // commit comes back with more to follow.
  expect(await read({ limit: 0, range: '-p' })).toEqual([['three'], true]);
  expect(await read({ range: 'nosuch' })).toBeNull();
});

test('batches keep the order', async () => {
  let running = 0;
  let most = 0;
  const double = async (item: number) => {
    most = Math.max(most, ++running);
    // Giving way here lets the calls of a batch overlap. Otherwise each would finish before the
    // next began, and `most` would stay at 1.
    await new Promise(setImmediate);
    running--;
    return item * 2;
  };
  expect(await mapWithConcurrency([1, 2, 3, 4], 2, double)).toEqual([2, 4, 6, 8]);
  expect(most).toBe(2);
});
