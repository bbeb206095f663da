/*
 * Builds one real git repository with a bare remote in a throwaway home, then asks a
 * PermissionManager about git lines and checks whether a rule as broad as `Bash(git *)` lets them
 * run without a question. The judged lines are never executed; only the helper calls change the
 * repository. The tests share that repository, so a case that alters a file, a ref or the remote's
 * address must put it back for the next. The `--abort` cases leave an operation half done and
 * therefore make a repository of their own.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createTestHome, type TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { Config } from '../config/config.ts';
import { describeCommand } from '../tools/shell/commandQuestion.ts';
import { PermissionManager } from './permissionManager.ts';

let home: TestHome;

/** `topic` has files that `main` ignores; `plain` and `built` have none that matter. */
beforeAll(() => {
  home = createTestHome();
  // The git processes started here and by the code under test inherit `process.env`, so the stubs
  // must be in place before the first git call.
  for (const [name, value] of Object.entries(home.env)) vi.stubEnv(name, value);
  const write = (name: string, text: string) => writeFileSync(join(home.project, name), text);
  // Splitting at spaces means that no argument may contain one, which is why the commit messages
  // in this setup are single words.
  const git = (line: string) => execFileSync('git', line.split(' '), { cwd: home.project });
  // Starts from `main` and returns to it, so each branch differs from `main` by exactly one file.
  // Going back also takes that file out of the work tree again.
  const commitTo = (branch: string, file: string) => {
    git(`switch -qc ${branch} main`);
    write(file, 'theirs');
    // `.gitignore` names most of these files, and without `-f` git would refuse to add them and
    // the setup would throw.
    git(`add -f ${file}`);
    git(`commit -qm ${branch}`);
    git('switch -q main');
  };
  git('init -qb main');
  git('config user.name a');
  git('config user.email a@example.org');
  write('.gitignore', '.env\nlocal.db\ndata\ndist\n');
  write('a.txt', 'a');
  git('add .');
  git('commit -qm first');
  mkdirSync(join(home.project, 'dist'));
  commitTo('topic', '.env');
  commitTo('database', 'local.db');
  commitTo('folder', 'data');
  commitTo('built', 'dist/a.js');
  commitTo('plain', 'b.txt');
  // One commit of it brings the file, and the next takes it away.
  git('switch -qc fleeting main');
  // The tip of `fleeting` has the same files as `main`, so comparing the two ends shows nothing.
  // Only the single commits tell that `cherry-pick main..fleeting` writes `.env` on its way, and
  // that reverting the last one brings it back.
  write('.env', 'theirs');
  git('add -f .env');
  git('commit -qm in');
  git('rm -q .env');
  git('commit -qm out');
  git('switch -q main');
  git('init -q --bare ../remote');
  git('remote add origin ../remote');
  // The push also creates `origin/distant` and `origin/moving` here, while no local branch has
  // either name.
  git('push -q origin main database:distant plain:moving');
  // Since the last time that git has asked, the remote has got another commit.
  git('push -qf origin database:moving');
  // The forced push has moved the local `origin/moving` along with the remote's. Setting it back
  // to `plain` leaves this repository with outdated knowledge: only asking the remote reveals that
  // `moving` now brings `local.db`.
  git('update-ref refs/remotes/origin/moving plain');
  // The user's own ignored files come last, because the switches between branches above would have
  // collided with them.
  write('local.db', 'mine');
  write('.env', 'mine');
  // A folder here, but a plain file in the branch `folder`: git would have to clear away `data/a`
  // to put its own `data` there.
  mkdirSync(join(home.project, 'data'));
  write('data/a', 'mine');
  // Switching back from `built` removed `dist/a.js` and with it the emptied folder, hence the
  // second `mkdirSync`.
  mkdirSync(join(home.project, 'dist'), { recursive: true });
  write('dist/a.js', 'mine');
});

afterAll(() => {
  vi.unstubAllEnvs();
  home.remove();
});

// A row is false when the line may replace an ignored file, or when nobody can tell beforehand.
// `git reset database` is true because it leaves the work tree alone, while `--ha` is a short form
// of `--hard` that git accepts. In the `git merge plain` row the unknown text is only the value of
// `-m`, so it hides no revision.
test.each<[string, boolean]>([
  ['git switch plain', true],
  ['git switch built', true],
  ['git switch -c new', true],
  ['git switch topic', false],
  ['git switch --detach database', false],
  ['git switch folder', false],
  // There is only `origin/distant`.
  ['git switch distant', false],
  ['git checkout topic', false],
  ['git checkout a.txt', true],
  ['git checkout -b new database', false],
  ['git checkout database -- local.db', false],
  ['git restore --source=database .', false],
  ['git restore --staged a.txt', true],
  ['git merge plain -m "$(date)"', true],
  ['git merge database', false],
  ['git pull origin main', true],
  ['git pull origin distant', false],
  ['git pull -q origin moving', false],
  ['git fetch --all; git merge origin/moving', false],
  ['git fetch origin distant && git merge FETCH_HEAD', false],
  ['git pull https://example.org/a', false],
  // What git has never seen of it may have anything.
  ['git pull origin unseen', false],
  ['git fetch origin unseen && git switch unseen', false],
  ['git fetch && git switch plain', true],
  ['git rebase plain', true],
  ['git rebase database', false],
  ['git cherry-pick main..fleeting', false],
  ['git revert fleeting', false],
  ['git reset --hard database', false],
  ['git reset --ha database', false],
  ['git reset database', true],
  ['git am -3 a.patch', false],
  ['git stash', true],
  ['git co database', false],
  ['git switch "$BRANCH"', false],
  ['git -C . switch database', false],
  ['git log --oneline database', true],
  ['git push origin database', true],
])('with Bash(git *), %s runs unasked: %s', async (command, isOpen) => {
  const cwd = home.project;
  const judge = (rule: string) =>
    new PermissionManager(new Config({ targetDir: cwd, permissionsAllow: [rule] })).evaluate({
      toolName: 'run_shell_command',
      command,
      cwd,
    });
  // Each case begins with what git knew before.
  execFileSync('git', ['update-ref', 'refs/remotes/origin/moving', 'plain'], { cwd });
  // Only `allow` means unasked, so whatever else the manager answers counts as false.
  expect((await judge('Bash(git *)')) === 'allow').toBe(isOpen);
  // The same line may have been harmless when the user allowed it.
  expect((await judge(`Bash(${command})`)) === 'allow').toBe(isOpen);
});

test('where the remote does not answer, git pull needs an answer, or a rule of its own', async () => {
  const cwd = home.project;
  const git = (...args: string[]) => execFileSync('git', args, { cwd });
  // Without an upstream, a bare `git pull` would not know what to merge.
  git('branch', '--set-upstream-to=origin/main', 'main');
  const judge = (rule: string) =>
    new PermissionManager(new Config({ targetDir: cwd, permissionsAllow: [rule] })).evaluate({
      toolName: 'run_shell_command',
      command: 'git pull',
      cwd,
    });
  expect(await judge('Bash(git *)')).toBe('allow');
  git('remote', 'set-url', 'origin', '../gone');
  onTestFinished(() => void git('remote', 'set-url', 'origin', '../remote'));
  // The verdict from before may linger after the address has changed, so the test asks again for
  // up to five seconds.
  await expect.poll(() => judge('Bash(git *)'), { timeout: 5_000 }).toBe('ask');
  expect(await judge('Bash(git pull)')).toBe('allow');
});

// Here the file at stake is tracked, but its change is in no commit. `git checkout a.txt` was fine
// in the first table and is not now, whereas `-b a.txt` merely names a new branch and `--staged`
// touches the index alone.
test.each<[string, boolean]>([
  ['git checkout a.txt', false],
  ['git checkout main -- .', false],
  ['git checkout -f plain', false],
  ['git restore a.txt', false],
  ['git restore -SW a.txt', false],
  ['git reset --hard', false],
  ['git apply -R a.patch', false],
  // It shows what is in there.
  ['git config -f .env --list', false],
  ['git config -lf.env', false],
  ['git checkout b.txt', true],
  ['git checkout -b a.txt', true],
  ['git restore --staged a.txt', true],
  ['git reset a.txt', true],
  ['git stash', true],
])('with Bash(git *) and a change in a.txt, %s runs unasked: %s', async (command, isOpen) => {
  const cwd = home.project;
  writeFileSync(join(cwd, 'a.txt'), 'mine');
  onTestFinished(() => writeFileSync(join(cwd, 'a.txt'), 'a'));
  const judge = (...permissionsAllow: string[]) =>
    new PermissionManager(new Config({ targetDir: cwd, permissionsAllow })).evaluate({
      toolName: 'run_shell_command',
      command,
      cwd,
    });
  expect((await judge('Bash(git *)')) === 'allow').toBe(isOpen);
  expect(await judge(`Bash(${command})`)).toBe('allow');
  // Who names the subcommand knows what it does.
  const named = `Bash(${command.split(' ', 2).join(' ')} *)`;
  // `git checkout a.txt` gives `Bash(git checkout *)`, and the broad rule beside it must not
  // weaken that one.
  expect(await judge('Bash(git *)', named)).toBe('allow');
});

test.each(['merge', 'rebase', 'cherry-pick'])(
  'with Bash(git *), git %s --abort drops no conflict that is solved already',
  async subcommand => {
    const cwd = join(home.home, subcommand);
    // Returns the exit status instead of throwing, since a conflict makes git fail on purpose.
    // `more` takes arguments that must not be split.
    const git = (line: string, ...more: string[]) =>
      spawnSync('git', [...line.split(' '), ...more], { cwd }).status;
    const commit = (text: string) => {
      writeFileSync(join(cwd, 'a.txt'), text);
      git('add .');
      git('commit -qm', text);
    };
    mkdirSync(cwd);
    onTestFinished(() => rmSync(cwd, { recursive: true }));
    git('init -qb main');
    git('config user.name a');
    git('config user.email a@example.org');
    commit('old');
    git('switch -qc theirs');
    commit('theirs');
    git('switch -q main');
    commit('ours');
    const rules = { permissionsAllow: ['Bash(git *)'], readFolderTrust: () => true };
    const judge = (command: string) =>
      new PermissionManager(new Config({ targetDir: cwd, ...rules })).evaluate({
        toolName: 'run_shell_command',
        command,
        cwd,
      });
    // Both branches rewrote the only line of `a.txt`, so git stops halfway and leaves conflict
    // markers.
    expect(git(`${subcommand} theirs`)).not.toBe(0);
    expect(await judge(`git ${subcommand} --abort`)).toBe('allow');
    // From here on `a.txt` holds work that exists nowhere else, and `--abort` would overwrite it.
    writeFileSync(join(cwd, 'a.txt'), 'solved');
    await expect.poll(() => judge(`git ${subcommand} --abort`)).toBe('ask');
    expect(git(`${subcommand} --abort`)).toBe(0);
    writeFileSync(join(cwd, 'new.txt'), 'new');
    await expect.poll(() => judge('git reset --hard')).toBe('allow');
    // `git reset --hard` spares an untracked `new.txt`, but once `git add .` has put it into the
    // index the reset deletes it. The two commands must be judged together.
    expect(await judge('git add . && git reset --hard')).toBe('ask');
  },
);

test('a question names the file that git would replace', async () => {
  const { warnings } = await describeCommand({
    command: 'git switch database',
    directory: home.project,
    isBackground: false,
    projectRoot: home.project,
    isTrusted: true,
    closedReads: [],
  });
  // The array has exactly one entry, so the other ignored files, which `database` doesn't contain,
  // must not be mentioned.
  expect(warnings).toEqual([expect.stringMatching(/replaces .*\/local\.db$/)]);
});
