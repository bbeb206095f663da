import { execFileSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createTestHome, type TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { Config } from '../config/config.ts';
import { describeCommand } from '../tools/shell/commandQuestion.ts';
import { PermissionManager } from './permissionManager.ts';

let home: TestHome;

/** `topic` has files that `main` ignores; `plain` and `built` have none that matter. */
beforeAll(() => {
  home = createTestHome();
  for (const [name, value] of Object.entries(home.env)) vi.stubEnv(name, value);
  const write = (name: string, text: string) => writeFileSync(join(home.project, name), text);
  const git = (line: string) => execFileSync('git', line.split(' '), { cwd: home.project });
  const commitTo = (branch: string, file: string) => {
    git(`switch -qc ${branch} main`);
    write(file, 'theirs');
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
  write('.env', 'theirs');
  git('add -f .env');
  git('commit -qm in');
  git('rm -q .env');
  git('commit -qm out');
  git('switch -q main');
  git('update-ref refs/remotes/origin/distant database');
  git('update-ref refs/remotes/origin/main main');
  write('local.db', 'mine');
  write('.env', 'mine');
  mkdirSync(join(home.project, 'data'));
  write('data/a', 'mine');
  mkdirSync(join(home.project, 'dist'), { recursive: true });
  write('dist/a.js', 'mine');
});

afterAll(() => {
  vi.unstubAllEnvs();
  home.remove();
});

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
  expect((await judge('Bash(git *)')) === 'allow').toBe(isOpen);
  // The same line may have been harmless when the user allowed it.
  expect((await judge(`Bash(${command})`)) === 'allow').toBe(isOpen);
});

test('a question names the file that git would replace', async () => {
  const { warnings } = await describeCommand({
    command: 'git switch database',
    directory: home.project,
    isBackground: false,
    projectRoot: home.project,
    isTrusted: true,
    closedReads: [],
  });
  expect(warnings).toEqual([expect.stringMatching(/replaces .*\/local\.db$/)]);
});
