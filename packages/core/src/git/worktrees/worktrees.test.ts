/*
 * Runs the worktree functions against real git repositories in temporary homes, so what counts is
 * the state of files, branches and status afterwards. Before each test `home` gets a repository
 * with one commit, and `service` is bound to that project and to a base folder outside of it.
 * Tests that need a submodule put another repository into `home`, and one that then uses the
 * service must build it again. Worktrees come from the service, from `addWorktree`, from
 * `createIsolatedWorktree` or from plain git, depending on which part is under test.
 */
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  symlinkSync,
} from 'node:fs';
import { join } from 'node:path';
import { createTestHome, type TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { usePreparedHome } from '@tarn-code/testkit/homes/usePreparedHome';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { createGitClient } from '../gitClient.ts';
import { isRegisteredWorktree, registerAgentWorktree } from './agentWorktrees.ts';
import { GitWorktreeService, type Worktree } from './gitWorktreeService.ts';
import { noteIgnoredFiles } from './ignoredFiles.ts';
import { closeIsolatedWorktree, createIsolatedWorktree } from './isolatedWorktrees.ts';
import { addWorktree, isRecordOfProject, prepareWorktreesFolder } from './projectWorktrees.ts';
import {
  assertOnlyLosses,
  countUnmergedWorktreeCommits,
  countWorktreeLosses,
  describeLosses,
  hasLosses,
} from './worktreeLosses.ts';
import {
  addWorktreeSessionMarkerExclude,
  readWorktreeSessionMarker,
  writeWorktreeSessionMarker,
} from './worktreeMarker.ts';
import {
  buildStartupWorktreeNotice,
  generateAutoSlug,
  getUserWorktreePath,
  isValidWorktreeSlug,
  parsePRReference,
} from './worktreeNames.ts';

/**
 * Git by default refuses to fetch a submodule from a local path, and the library is one. The
 * setting is passed with each command that needs it.
 */
const LOCAL_FILES = ['-c', 'protocol.file.allow=always'];

useTestHome();
let home: TestHome;
let service: GitWorktreeService;

function commitFirst({ git, write }: TestHome): void {
  write('a.txt', 'one\n');
  // Without a slash at the end both names match files as well as folders: one test writes a file
  // `ignored`, others have a folder of that name.
  write('.gitignore', 'ignored\ndist\n');
  git('add', '.');
  git('commit', '--quiet', '-m', 'first');
}

const createRepository = usePreparedHome(commitFirst);

/** With a library as a submodule, and a checkout that makes an ignored file. */
const createWithLibrary = usePreparedHome(prepared => {
  commitFirst(prepared);
  const library = join(prepared.home, 'library');
  // The library is a clone of the project, so it has an `a.txt` of its own, which tests change as
  // `lib/a.txt`.
  prepared.git('clone', '--quiet', '.', library);
  prepared.git(...LOCAL_FILES, 'submodule', '--quiet', 'add', library, 'lib');
  // With this setting git's status and diff say nothing of changes in the submodule. Work in there
  // must be found all the same.
  prepared.git('config', '-f', '.gitmodules', 'submodule.lib.ignore', 'all');
  prepared.git('commit', '--quiet', '-a', '-m', 'library');
  // Commits that no branch has are no work of the agent's.
  prepared.git('checkout', '--quiet', '--detach');
  // HEAD is now one commit ahead of the branch.
  prepared.git('commit', '--quiet', '--allow-empty', '-m', 'detached');
  // Attributes in `.git/info` hold for linked worktrees too, so each checkout of `a.txt` there
  // runs the filter. It leaves an ignored file behind, and `cat` at its end passes the content on
  // unchanged.
  prepared.write('.git/info/attributes', 'a.txt filter=seed\n');
  const seed = 'mkdir -p ignored && echo x > ignored/seed && cat';
  prepared.git('config', 'filter.seed.smudge', seed);
});

beforeEach(() => {
  home = createRepository();
  service = new GitWorktreeService(home.project, join(home.home, 'base'));
});

/**
 * Works in the folder given, while `home.git` works in the project. A command that fails throws,
 * so a broken setup ends the test; the output keeps its line break, hence the `trim()` where a
 * hash is needed.
 */
const git = (folder: string, ...gitArguments: string[]) =>
  execFileSync('git', gitArguments, { cwd: folder, env: home.env, encoding: 'utf8' });

/**
 * Turns a failure into an exception, so that tests can use the worktree without looking at
 * `success` first.
 */
async function create(name: string): Promise<Worktree> {
  const created = await service.createWorktree('a1b2c3d4', name, 'main');
  if (!created.success) throw new Error(created.error);
  return created.worktree;
}

test('a worktree begins with what the user has not committed, and he notices nothing', async () => {
  home.write('a.txt', 'mine\n');
  home.write('new.txt', 'new\n');
  home.write('ignored', 'x');
  home.git('add', 'new.txt');
  // One change is staged and one is not, so the comparison below also shows that the user's index
  // was left alone.
  const before = home.git('status', '--porcelain');
  const { path, branch } = await create('fix');
  // The branch is named after the base branch, the first six characters of the session id and the
  // name given: `main`, `a1b2c3`, `fix`.
  expect([branch, home.git('status', '--porcelain')]).toEqual(['main-a1b2c3-fix', before]);
  expect(home.read(join(path, 'a.txt'))).toBe('mine\n');
  expect(existsSync(join(path, 'ignored'))).toBe(false);
  // The diff starts from the state that was copied, not from the last commit; otherwise the user's
  // own `mine` would show up as work of the agent.
  expect(await service.getWorktreeDiff(path)).toBe('');

  home.write(join(path, 'new.txt'), 'changed\n');
  // Part of the work is committed and part stays in untracked files. The diff has to hold both.
  git(path, 'commit', '--quiet', '-a', '-m', 'work');
  home.write(join(path, 'latin.txt'), 'more\n');
  // Settings for the user's eyes: without its folder, the change would go into another file.
  home.git('config', 'diff.noprefix', 'true');
  // `git apply` by default expects at least one line of context, so this setting must not get in
  // the way either.
  home.git('config', 'diff.context', '0');
  // With its first folder cut off like a prefix, `sub/a.txt` would turn into `a.txt`, which exists
  // as well.
  home.write(join(path, 'sub/a.txt'), 'inner\n');
  const diff = await service.getWorktreeDiff(path);
  expect(diff).toContain('+more');
  expect(diff).not.toContain('mine');

  expect(await service.applyWorktreeChanges(path)).toEqual({ success: true });
  expect(home.read('new.txt') + home.read('a.txt') + home.read('sub/a.txt')).toBe(
    'changed\nmine\ninner\n',
  );
  // The patch no longer fits the user's file. The error has to name it, and his text has to stay
  // as it is.
  home.write('new.txt', 'something else\n');
  expect(await service.applyWorktreeChanges(path)).toMatchObject({
    success: false,
    error: expect.stringContaining('new.txt'),
  });
  expect(home.read('new.txt')).toBe('something else\n');
  expect(await service.createWorktree('a1b2c3d4', 'fix', 'main')).toEqual({
    success: false,
    error: `Worktree already exists at ${path}`,
  });
});

test('a new file outside of the folders that are checked out comes along', async () => {
  for (const path of ['in/a.txt', 'out/a.txt']) home.write(path, 'one\n');
  home.git('add', '.');
  home.git('commit', '--quiet', '-m', 'folders');
  // Takes `out/a.txt` off the disk but leaves it in the index. `out/new.txt` is then an untracked
  // file in a folder that git does not check out.
  home.git('sparse-checkout', 'set', 'in');
  home.write('out/new.txt', 'new\n');
  const before = home.git('status', '--porcelain');
  const { path } = await create('sparse');
  expect(home.read(join(path, 'out/new.txt'))).toBe('new\n');
  // The worktree takes over the choice of folders: only the new file comes along, not its
  // neighbour.
  expect(existsSync(join(path, 'out/a.txt'))).toBe(false);
  expect(await service.getWorktreeDiff(path)).toBe('');
  home.write(join(path, 'out/new.txt'), 'changed\n');
  expect(await service.applyWorktreeChanges(path)).toEqual({ success: true });
  expect(home.read('out/new.txt')).toBe('changed\n');
  // Applying must neither stage the file nor bring back what the user had left out.
  expect(home.git('status', '--porcelain')).toBe(before);
});

test('a branch of the user survives the end of the session that has checked it out', async () => {
  const one = await create('one');
  const two = await create('two');
  // The first worktree leaves its own branch for one that the session did not create. Its folder
  // goes at the end, but `develop` must stay, as nothing else holds the commit made next.
  git(one.path, 'checkout', '--quiet', '-b', 'develop');
  git(one.path, 'commit', '--quiet', '--allow-empty', '-m', 'not pushed');
  expect(await service.cleanupSession('a1b2c3d4')).toEqual({
    success: true,
    removedWorktrees: ['one', 'two'],
    errors: [],
    removedBranches: [two.branch],
  });
  expect(home.git('log', '-1', '--format=%s', 'develop').trim()).toBe('not pushed');
  expect(existsSync(join(home.home, 'base/a1b2c3d4'))).toBe(false);
});

test('a repository without a commit has nothing from which a worktree could begin', async () => {
  const empty = createTestHome();
  // This home is made by the test itself, so it also has to see to its removal, even when the
  // assertion fails.
  onTestFinished(empty.remove);
  const place = { path: join(empty.home, 'tree'), branch: 'new', remote: undefined };
  const added = addWorktree(createGitClient(empty.project), { ...place, pullRequest: null });
  await expect(added).rejects.toThrow('the repository has no commit yet');
});

test('worktrees stay in the project, also when it brings a link', async () => {
  const other = join(home.home, 'other');
  mkdirSync(other);
  // A repository can contain such a link. Following it would create folders outside of the
  // project, so `other` has to stay empty.
  symlinkSync(other, join(home.project, '.tarn'));
  await expect(prepareWorktreesFolder(home.project)).rejects.toThrow(`a link to ${other}`);
  expect(readdirSync(other)).toEqual([]);
});

// Both paths of a record must lie in the project. The second row has the worktree outside, the
// third the folder where the session began.
test.each([
  ['.tarn/worktrees/a', 'sub', true],
  ['../home', 'sub', false],
  ['.tarn/worktrees/a', '../home', false],
])('a record that names %s and %s counts for the project: %s', async (tree, folder, counts) => {
  const record = {
    worktreePath: join(home.project, tree),
    originalCwd: join(home.project, folder),
  };
  expect(await isRecordOfProject(home.project, record)).toBe(counts);
});

test('what is no worktree of ours is never deleted', async () => {
  const link = join(home.home, 'base', 'link');
  // Writing a file creates the base folder, without which the link could not be made.
  home.write(join(home.home, 'base/x'), '');
  symlinkSync(home.project, link);
  home.write('sub/b.txt', 'b');
  // The project itself, a plain folder in it, and a link that lies in the base folder but leads to
  // the project: a look at the path alone would let the last one pass.
  for (const path of [home.project, join(home.project, 'sub'), link]) {
    expect(await service.removeWorktree(path)).toMatchObject({ success: false });
  }
  expect(home.read('a.txt') + home.read('sub/b.txt')).toBe('one\nb');
});

test('who accepts the loss of one file gives no other away', async () => {
  const worktreePath = getUserWorktreePath(home.project, 'z');
  home.git('worktree', 'add', '--quiet', '-b', 'worktree-z', worktreePath);
  const branch = { slug: 'z', worktreeBranch: 'worktree-z' };
  const worktree = { ...branch, worktreePath, originalCwd: home.project };
  home.write(join(worktreePath, 'draft.txt'), 'of the agent');
  const accepted = await countWorktreeLosses(worktree);
  // Without an accepted loss, a single one is enough to refuse.
  await expect(assertOnlyLosses(worktree)).rejects.toThrow('1 uncommitted change');
  await assertOnlyLosses(worktree, accepted);
  // Saved while the question stood there.
  home.write(join(worktreePath, 'mine.txt'), 'of the user');
  // What was accepted covers `draft.txt` only. The message counts all that would be lost, hence 2
  // and not 1.
  await expect(assertOnlyLosses(worktree, accepted)).rejects.toThrow('2 uncommitted changes');
});

test('commits that stand nowhere else are counted', async () => {
  const path = getUserWorktreePath(home.project, 'x');
  const count = (slug: string) => countUnmergedWorktreeCommits(home.project, slug);
  home.git('worktree', 'add', '--quiet', '-b', 'worktree-x', path);
  expect(await count('x')).toBe(0);
  // The worktree's own branch is no safe place, since it would go together with the worktree.
  git(path, 'commit', '--quiet', '--allow-empty', '-m', 'only here');
  expect(await count('x')).toBe(1);
  git(path, 'checkout', '--quiet', '--detach');
  git(path, 'commit', '--quiet', '--allow-empty', '-m', 'on no branch at all');
  // One commit is on the worktree's branch, the other only under its detached HEAD; both count.
  expect(await count('x')).toBe(2);
  // Another branch now reaches both commits, so the count falls from 2 to 0.
  home.git('branch', 'kept', git(path, 'rev-parse', 'HEAD').trim());
  expect(await count('x')).toBe(0);
  // An unknown worktree gives `undefined`, so that it can be told from one with nothing to lose.
  expect(await count('nosuch')).toBeUndefined();
});

test('what git ignores counts as work, but for what was there and what is made anew', async () => {
  home.write('.gitignore', '*.db\n.env\nnode_modules/\nout/\ntarget/\n');
  home.git('add', '.');
  home.git('commit', '--quiet', '-m', 'ignore');
  // New sources count, too, when the user's git leaves them out.
  home.git('config', 'status.showUntrackedFiles', 'no');
  const worktreePath = getUserWorktreePath(home.project, 'y');
  home.git('worktree', 'add', '--quiet', '-b', 'worktree-y', worktreePath);
  const worktree = {
    slug: 'y',
    worktreePath,
    worktreeBranch: 'worktree-y',
    originalCwd: home.project,
  };
  home.write(join(worktreePath, '.env'), 'copied by a hook');
  // Records what is ignored at this moment. `.env` is there before any work begins and is no loss
  // later.
  await noteIgnoredFiles(worktreePath);
  home.write(join(worktreePath, 'node_modules/a/index.js'), '');
  // Files below `node_modules` and `target/debug` are taken as something a build makes again,
  // whatever their names.
  home.write(join(worktreePath, 'target/debug/notes.txt'), '');
  expect(hasLosses(await countWorktreeLosses(worktree))).toBe(false);
  home.write(join(worktreePath, 'users.db'), 'data');
  home.write(join(worktreePath, 'out/report.csv'), 'data');
  // Lies in `target` but beside `debug`, so it counts, while `target/debug/notes.txt` does not.
  // `out/` has no such exception and is listed as a whole folder.
  home.write(join(worktreePath, 'target/report.md'), 'data');
  home.write(join(worktreePath, 'new.ts'), 'source');
  const losses = await countWorktreeLosses(worktree);
  expect(losses).toEqual({
    changes: 1,
    commits: 0,
    ignored: ['out/', 'users.db', 'target/report.md'],
  });
  expect(describeLosses(losses)).toBe(
    '1 uncommitted change and 3 files that git ignores (out/, users.db, target/report.md)',
  );
});

// Each row names the work, does it in the worktree, and says whether the worktree must outlive the
// agent. The functions read `home` only when they run, after the test has replaced it.
test.each([
  ['nothing', () => {}, false],
  ['a library that was only fetched', fetchLibrary, false],
  [
    'a change in a submodule of which the repository wants to see nothing',
    (path: string) => {
      fetchLibrary(path);
      home.write(join(path, 'lib/a.txt'), 'work');
    },
    true,
  ],
  [
    'a branch of a submodule that is not checked out any more',
    (path: string) => {
      fetchLibrary(path);
      const lib = join(path, 'lib');
      git(lib, 'checkout', '--quiet', '-b', 'feature');
      git(lib, 'commit', '--quiet', '--allow-empty', '-m', 'work');
      // The submodule is back at its recorded commit, so from outside it looks untouched. The work
      // is reachable only through `feature`.
      git(lib, 'checkout', '--quiet', '--detach', 'HEAD~1');
    },
    true,
  ],
  [
    'what was stashed in a submodule',
    (path: string) => {
      fetchLibrary(path);
      home.write(join(path, 'lib/a.txt'), 'work');
      // The stash makes the files of the submodule clean again, and the work is left only in its
      // stash.
      git(join(path, 'lib'), 'stash', '--quiet');
    },
    true,
  ],
  [
    'a change that git was told to overlook',
    (path: string) => {
      home.write(join(path, 'a.txt'), 'work');
      // From now on git's status takes `a.txt` as unchanged, whatever is in the file.
      git(path, 'update-index', '--skip-worktree', 'a.txt');
    },
    true,
  ],
  ['a repository that it has made', (path: string) => git(path, 'init', '--quiet', 'app'), true],
  [
    'a change outside of the folders that are checked out',
    (path: string) => {
      // Leaves only `.gitignore` on the disk. `a.txt` then returns with other content at a place
      // where git expects no file.
      git(path, 'sparse-checkout', 'set', '--no-cone', '/.gitignore');
      home.write(join(path, 'a.txt'), 'work');
    },
    true,
  ],
  [
    'a commit behind which another one is checked out',
    (path: string) => {
      git(path, 'commit', '--quiet', '--allow-empty', '-m', 'work');
      // HEAD is where it began, and the files are clean. Only the branch still leads to the
      // commit.
      git(path, 'checkout', '--quiet', '--detach', 'HEAD~1');
    },
    true,
  ],
  [
    'a commit on no branch, which was left for the branch again',
    (path: string) => {
      git(path, 'checkout', '--quiet', '--detach');
      git(path, 'commit', '--quiet', '--allow-empty', '-m', 'work');
      // Back on the branch, no ref holds the commit any more; just the reflog of the worktree's
      // HEAD still knows it.
      git(path, 'checkout', '--quiet', '-');
    },
    true,
  ],
  [
    'nothing but what it was asked to build',
    (path: string) => home.write(join(path, 'dist/app.js'), 'work'),
    true,
  ],
  [
    'a new file in an ignored folder that was there',
    (path: string) => home.write(join(path, 'ignored/new.db'), 'work'),
    true,
  ],
] satisfies Array<[string, (path: string) => void, boolean]>)(
  'the worktree of an agent with %s',
  async (_what, work, stays) => {
    home = createWithLibrary();
    // The address in the repository's config goes before the one in `.gitmodules`, so the library
    // is fetched from this test's own home.
    home.git('config', 'submodule.lib.url', join(home.home, 'library'));
    // Nobody was asked about the hooks.
    const hooked = join(home.home, 'hooked');
    // These run when git checks out, writes the index or moves a ref. Each adds a line to
    // `hooked`, so that file exists as soon as one of them has run.
    for (const hook of ['post-checkout', 'post-index-change', 'reference-transaction']) {
      home.write(`.git/hooks/${hook}`, `#!/bin/sh\necho ${hook} >> ${hooked}\n`);
      // Git passes over a hook that is not executable, and the test would then prove nothing.
      chmodSync(join(home.project, '.git/hooks', hook), 0o755);
    }
    const config = {
      getSessionId: () => 'a1b2c3d4',
      getTargetDir: () => home.project,
      isTrustedFolder: () => true,
      getBackgroundShellRegistry: () => undefined,
    };
    const worktree = await createIsolatedWorktree(config, 'agent');
    // The filter made this folder during the checkout, before the agent's work. It alone is no
    // reason to keep the worktree, but a new file in it is.
    expect(readdirSync(worktree.worktreePath)).toContain('ignored');
    expect(existsSync(hooked)).toBe(false);
    work(worktree.worktreePath);
    // The git commands in `work` run the hooks quite rightly. Their trace has to go, so that the
    // check after closing sees only what closing has done.
    rmSync(hooked, { force: true });
    expect(await closeIsolatedWorktree(config, worktree)).toBe(stays);
    expect(existsSync(hooked)).toBe(false);
    expect(existsSync(worktree.worktreePath)).toBe(stays);
  },
);

test('what no patch can take over is named', async () => {
  home = createWithLibrary();
  // The service from `beforeEach` still belongs to the repository that was replaced.
  service = new GitWorktreeService(home.project, join(home.home, 'base'));
  home.git('config', 'submodule.lib.url', join(home.home, 'library'));
  // A repository within the project that the user made himself must not be reported as work of the
  // agent.
  home.git('init', '--quiet', 'of-the-user');
  const { path } = await create('fix');
  expect(await service.findUnappliedWork(path)).toEqual([]);
  home.write(join(path, 'a.txt'), 'work\n');
  home.write(join(path, 'dist/app.js'), 'work');
  fetchLibrary(path);
  git(join(path, 'lib'), 'commit', '--quiet', '--allow-empty', '-m', 'work');
  git(path, 'init', '--quiet', 'app');
  // `a.txt` is missing here because a patch can carry it. An ignored folder, a repository of its
  // own and a new commit in a submodule cannot travel that way.
  expect(await service.findUnappliedWork(path)).toEqual(['dist/', 'app/', 'lib']);
  expect(await service.applyWorktreeChanges(path)).toEqual({ success: true });
});

test('the .gitignore of a project need not know of worktrees', async () => {
  home.write('.tarn/.gitignore', 'settings.local.json\n');
  await prepareWorktreesFolder(home.project);
  home.write('.tarn/worktrees/a/b.txt', 'b');
  // `-uall` lists single files, so `b.txt` would appear if the worktrees folder were not ignored.
  // The only entry is the file that the user wrote.
  expect(home.git('status', '--porcelain', '-uall')).toBe('?? .tarn/.gitignore\n');
});

function fetchLibrary(path: string): void {
  // Checks out the commit that the project has recorded, which leaves the submodule on no branch.
  git(path, ...LOCAL_FILES, 'submodule', '--quiet', 'update', '--init');
}

test('a worktree on a disk that is not there at the moment stays known', async () => {
  const away = join(home.home, 'disk');
  home.git('worktree', 'add', '--quiet', '--detach', away);
  home.write(join(away, 'a.txt'), 'staged');
  // The index of a linked worktree is kept in the main repository. If git forgot the worktree
  // while its folder is away, this staged change would be lost.
  git(away, 'add', 'a.txt');
  renameSync(away, `${away}-unplugged`);

  const path = getUserWorktreePath(home.project, 'z');
  const worktree = { path, branch: 'worktree-z', pullRequest: null, remote: undefined };
  await addWorktree(createGitClient(home.project), worktree);
  // One that was deleted by hand can be made again.
  rmSync(path, { recursive: true });
  // Git still has the path registered though its folder is gone. A general `git worktree prune`
  // would clear that, but would drop the worktree on the absent disk as well.
  await addWorktree(createGitClient(home.project), worktree);
  await create('x');
  await service.cleanupSession('a1b2c3d4');

  renameSync(`${away}-unplugged`, away);
  // Works only if the registration and the index have outlived adding, creating and cleaning up.
  expect(git(away, 'status', '--porcelain')).toBe('M  a.txt\n');
});

test('the marker names the owner, and git does not see it', async () => {
  expect(await readWorktreeSessionMarker(home.project)).toBeNull();
  await writeWorktreeSessionMarker(home.project, 'session');
  // The second call finds the rule in place and must not add it again.
  for (let time = 0; time < 2; time++) await addWorktreeSessionMarkerExclude(home.project);
  expect(await readWorktreeSessionMarker(home.project)).toBe('session');
  expect(home.git('status', '--porcelain')).toBe('');
  expect(home.read('.git/info/exclude').match(/^\.tarn-session$/gm)).toHaveLength(1);
});

// The link leads to an existing file in one case and to none in the other. Writing through it
// would change the first and create the second.
test.each(['{}', undefined])('no rule gets into a file of the user (%j) by a link', async text => {
  const file = join(home.home, 'app.json');
  if (text !== undefined) home.write(file, text);
  rmSync(join(home.project, '.git/info/exclude'), { force: true });
  symlinkSync(file, join(home.project, '.git/info/exclude'));
  await addWorktreeSessionMarkerExclude(home.project);
  expect(existsSync(file) ? home.read(file) : undefined).toBe(text);
});

// Space around the text, parts after the number and capital letters do no harm. A leading zero, a
// bare number or one more folder in the path makes it no reference.
test.each([
  ['#42', 42],
  [' https://host/o/r/pull/7/files?x=1#y ', 7],
  ['HTTP://host/o/r/PULL/7', 7],
  ['#042', null],
  ['#0', null],
  ['42', null],
  ['https://host/g/o/r/pull/7', null],
  [undefined, null],
])('%s is pull request %s', (text, number) => {
  expect(parsePRReference(text)).toBe(number);
});

test('names of worktrees', () => {
  expect(['fix-login', 'a.b', generateAutoSlug()].every(isValidWorktreeSlug)).toBe(true);
  // Some of these could not be part of a branch name, as git refuses `..`, spaces and the ending
  // `.lock`; a slash would make a path of two folders.
  const bad = ['', '-x', '.x', 'a/b', 'a..b', 'a b', 'x.lock', 'a'.repeat(65)];
  expect(bad.filter(isValidWorktreeSlug)).toEqual([]);
  const worktree = { slug: 'new', worktreePath: '/w', branch: 'worktree-new', wasReattached: true };
  const override = { overrodeResumedWorktree: true, overriddenSlug: 'old' };
  expect(buildStartupWorktreeNotice(worktree, override)).toBe(
    '[Startup] Re-attached to worktree: "new" at /w (branch: worktree-new). Continue using this path for all file operations.\nNote: --worktree overrode the resumed session\'s previous worktree "old". That worktree directory was left intact; re-attach with `tarn --worktree old` if needed.',
  );
});

test('agents may work in registered worktrees of their own session only', () => {
  // Both sessions share the project and the runtime folder, so nothing but the id keeps them
  // apart.
  const openSession = (id: string) => ({
    getSessionId: () => id,
    getProjectRoot: () => home.project,
    getSessionRuntimeBaseDir: () => home.tarnHome,
  });
  const [session, another] = [openSession('one'), openSession('another')];
  registerAgentWorktree(session, home.project);
  // What lies below a registered folder counts as well, the folder above it does not.
  expect(isRegisteredWorktree(session, join(home.project, 'src'))).toBe(true);
  expect(isRegisteredWorktree(session, home.home)).toBe(false);
  expect(isRegisteredWorktree(another, home.project)).toBe(false);
});
