/*
 * Runs git on a throwaway repository to check how a review's worktree is protected, leased and
 * removed. The first tests cover the settings under which git is started and that programs from a
 * change stay unrun; the next covers removal by path. The rest go through the lease: creating one
 * writes a file, and cleaning up by session and prompt reads it back, drops the trees and the
 * branch, then the file. Tests share `home` and `tree`, which are set anew before each one.
 */
import { existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { usePreparedHome } from '@tarn-code/testkit/homes/usePreparedHome';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { beforeEach, expect, test, vi } from 'vitest';
import { Storage } from '../../config/storage/storage.ts';
import { runGit, startGitSync } from '../gitRunner.ts';
import {
  filterBlankEnv,
  gitOpts,
  listGit,
  readGit,
  runStrictGit,
  sanitizedGitEnv,
} from '../strictGit.ts';
import { isRegisteredWorktree } from './agentWorktrees.ts';
import {
  cleanupReviewWorktreeLeases,
  createReviewWorktreeLease,
  leasePath,
  readLease,
} from './reviewLeases.ts';
import { discardWorktree, releaseWorktree } from './worktreeRemoval.ts';

useTestHome();
/**
 * The helpers below read both when they are called, so they work only inside a test, after
 * `beforeEach`.
 */
let home: TestHome;
let tree: string;

const createRepository = usePreparedHome(({ git, write }) => {
  write('a.txt', 'a');
  git('add', '.');
  git('commit', '--quiet', '-m', 'first');
});

beforeEach(() => {
  home = createRepository();
  tree = join(home.project, '.tarn/tmp/review-pr-7');
});

/**
 * The branch has to be `tarn-review/` plus the target of the lease, or cleanup passes the lease
 * over.
 */
const addTree = () => home.git('worktree', 'add', '--quiet', '-b', 'tarn-review/pr-7', tree);

test('no variable leads git elsewhere, and filters are blanked beside other settings', () => {
  const env = sanitizedGitEnv({
    GIT_DIR: 'x',
    git_dir: 'x',
    GIT_CONFIG_KEY_0: 'x',
    GIT_CONFIG_VALUE_12: 'x',
    GIT_SSH_COMMAND: 'x',
    HOME: 'h',
  });
  // The lower-case `git_dir` has to go as well, so names are matched without regard to case.
  expect(env).toEqual({ HOME: 'h', GIT_NO_REPLACE_OBJECTS: '1' });
  expect(filterBlankEnv(['core.editor'])).toEqual({});
  const blank = filterBlankEnv(['filter.lfs.smudge', 'filter.lfs.clean', 'filter.x.process']);
  // Only `filter.x.process` was given, yet `filter.x.clean` is expected: a driver is blanked as a
  // whole, whichever of its keys was found.
  expect(blank).toMatchObject({ GIT_CONFIG_COUNT: '8', GIT_CONFIG_KEY_4: 'filter.x.clean' });
  const read = (name: string) =>
    startGitSync(home.project, ['config', '--get', name], gitOpts(blank)).trim();
  expect([read('filter.lfs.required'), read('core.fsmonitor')]).toEqual(['false', 'false']);
});

test('git runs no program that the change has brought into its tree', async () => {
  const marks = ['own', 'inner'].map(name => join(home.home, name));
  // A mark that exists proves that its program ran. `cat` hands the content on, so that git gets a
  // working filter.
  const [own, inner] = marks.map(mark => `touch ${mark}; cat`);
  // A filter of the user's choice, which takes its code from the tree.
  home.git('config', 'filter.own.clean', 'sh ./own.sh');
  addTree();
  const submodule = join(tree, 'inner');
  home.write(join(submodule, 'a.txt'), 'a');
  // The inner repository comes first: it needs a commit before `add` in the outer tree can record
  // it as a submodule.
  for (const folder of [submodule, tree]) {
    if (folder !== tree) home.git('-C', folder, 'init', '--quiet');
    home.git('-C', folder, 'add', '.');
    home.git('-C', folder, 'commit', '--quiet', '-m', 'change');
  }
  // Tests of the change can do so in their container.
  home.write(join(submodule, '.git/info/attributes'), '* filter=x');
  home.git('-C', submodule, 'config', 'filter.x.clean', inner!);
  home.write(join(tree, 'own.sh'), own!);
  home.write(join(tree, '.gitattributes'), '* filter=own');
  // As long as before: only their contents can tell whether they have changed.
  const change = () => {
    for (const folder of [tree, submodule]) home.write(join(folder, 'a.txt'), 'b');
  };
  change();
  // The changed submodule is not listed, though its `a.txt` differs too.
  expect(listGit(tree, ['diff', '--name-only', '-z', 'HEAD'])).toEqual(['a.txt']);
  // Given a path, `hash-object` would apply the clean filter.
  readGit(tree, ['hash-object', 'a.txt']);
  await runStrictGit(tree, ['reset', '--quiet', '--hard']);
  // The reset has put the old content back, so `status` needs a new change to look at.
  change();
  expect(await runGit(['status'], tree, { isTrusted: true })).toBeNull();
  expect(marks.filter(existsSync)).toEqual([]);

  // Plain git does run both programs. Without this, the empty list above could come from filters
  // that were set up wrongly.
  home.git('-C', tree, 'status');
  expect(marks.filter(existsSync), 'the programs work').toEqual(marks);
});

test('a locked tree goes, and a link goes without what it leads to', async () => {
  addTree();
  // Git refuses to remove a locked worktree, even with a single `--force`.
  home.git('worktree', 'lock', tree);
  await discardWorktree(home.project, tree);
  expect(home.git('worktree', 'list').trim().split('\n')).toHaveLength(1);

  const other = join(home.home, 'other');
  mkdirSync(other);
  writeFileSync(join(other, 'kept'), '');
  // The link takes the place of the tree, so this works only after the tree has gone.
  symlinkSync(other, tree);
  expect(await releaseWorktree(tree, home.project)).toEqual({ existed: true, freed: true });
  symlinkSync(other, join(home.project, 'link'));
  // Here the link is a parent of the path, so deleting would reach into `other`; the path is
  // reported as there, but not freed.
  const below = await releaseWorktree(join(home.project, 'link/kept'), home.project);
  expect(below).toMatchObject({ existed: true, freed: false });
  expect(existsSync(join(other, 'kept'))).toBe(true);
  const missing = await releaseWorktree(join(home.project, 'no'), home.project);
  expect(missing).toEqual({ existed: false, freed: false });
});

const lease = (sessionId: string, promptId = 'one') => ({
  sessionId,
  promptId,
  target: 'pr-7',
  repositoryRoot: home.project,
  worktreePath: tree,
  branch: 'tarn-review/pr-7',
});

test('a tree belongs to one session, and goes with the prompt that wanted it', async () => {
  const isAlive = vi.fn(async () => true);
  addTree();
  await createReviewWorktreeLease(lease('ann'), isAlive);
  // The same session may lease again. The file now says `two`, which is why the cleanup for `one`
  // below leaves the tree.
  await createReviewWorktreeLease(lease('ann', 'two'), isAlive);
  const byBen = createReviewWorktreeLease(lease('ben'), isAlive);
  await expect(byBen).rejects.toThrow('held by another session (session ann)');
  // Somebody in a plain shell would take the tree away as well.
  const byNobody = createReviewWorktreeLease(lease('', ''), isAlive);
  await expect(byNobody).rejects.toThrow('held by another session (session ann)');
  const session = (id: string) => ({
    getSessionId: () => id,
    getProjectRoot: () => home.project,
    getSessionRuntimeBaseDir: () => Storage.getRuntimeBaseDir(),
  });
  expect(isRegisteredWorktree(session('ann'), join(tree, 'src'))).toBe(true);
  expect(isRegisteredWorktree(session('ben'), tree)).toBe(false);

  await cleanupReviewWorktreeLeases('ann', 'one', home.project);
  expect(existsSync(tree)).toBe(true);
  await cleanupReviewWorktreeLeases('ann', 'two', home.project);
  expect([existsSync(tree), existsSync(leasePath(home.project, 'pr-7'))]).toEqual([false, false]);
  // The branch of the review has to go too, not just its folder.
  expect(home.git('branch', '--list')).toBe('* main\n');
});

test('a lease that names something else than the tree of a review deletes nothing', async () => {
  const other = join(home.home, 'other');
  home.write(join(other, 'kept'), '');
  home.git('branch', 'develop');
  // Creating a lease accepts both; cleanup must skip them. The first path lies outside the folder
  // for reviews, and the second branch is not `tarn-review/pr-8`. As no tree exists for the
  // second, nothing else would stop `develop` from being deleted.
  const forged = [
    { ...lease('ann'), worktreePath: other },
    { ...lease('ann'), target: 'pr-8', branch: 'develop' },
  ];
  for (const each of forged) {
    await createReviewWorktreeLease(each, async () => true);
    await cleanupReviewWorktreeLeases('ann', 'one', home.project);
  }
  expect(existsSync(join(other, 'kept'))).toBe(true);
  expect(home.git('branch', '--list', 'develop')).toContain('develop');
});

test("a review of the user's own changes leaves his checkout alone, and no tree beside it", async () => {
  const own = join(home.project, '.tarn/tmp/review-local');
  home.write('.tarn/tmp/review-local.scratch-1b/a.txt', 'x');
  // With an empty branch, cleanup releases no main tree and deletes no branch. It takes only
  // siblings whose names begin with `review-local.scratch-`.
  const local = { ...lease('ann'), target: 'local', worktreePath: own, branch: '' };
  await createReviewWorktreeLease(local, async () => true);
  const before = home.git('worktree', 'list');
  await cleanupReviewWorktreeLeases('ann', 'one', home.project);
  expect(existsSync(`${own}.scratch-1b`)).toBe(false);
  expect(existsSync(leasePath(home.project, 'local'))).toBe(false);
  expect(home.git('worktree', 'list')).toBe(before);
});

test('a session that has ended holds nothing, and one that is just writing does', async () => {
  await createReviewWorktreeLease(lease('gone'), async () => true);
  // The holder `gone` is reported as ended, so `ben` overwrites its lease.
  await createReviewWorktreeLease(lease('ben'), async () => false);
  const path = leasePath(home.project, 'pr-7');
  expect(readLease(path)?.sessionId).toBe('ben');
  expect(dirname(path).startsWith(home.project)).toBe(false);

  // An empty file counts as held while it is younger than 5000 ms. It is read again every 50 ms,
  // so the text written after 100 ms is found, and `ben` is refused instead of taking over.
  writeFileSync(path, '');
  setTimeout(() => writeFileSync(path, JSON.stringify(lease('ann'))), 100);
  const byBen = createReviewWorktreeLease(lease('ben'), async () => true);
  await expect(byBen).rejects.toThrow('session ann');
});
