/*
 * Runs the session overview, the ignore test and the push target lookup against real repositories,
 * which start with one commit on `main`. The tests about foreign programs set a trap: a configured
 * command would create the file `ran`. The reads must leave that file absent, and a plain `git
 * status` must then create it. That call has to come last, since it springs the trap and so proves
 * that the absence meant something.
 */
import { chmodSync, existsSync } from 'node:fs';
import { join } from 'node:path';
import { createTestHome } from '@tarn-code/testkit/homes/createTestHome';
import { usePreparedHome } from '@tarn-code/testkit/homes/usePreparedHome';
import { expect, onTestFinished, test, vi } from 'vitest';
import { isGitIgnored, readGitOverview, resolvePushTarget, tryGit } from './gitProbe.ts';
import * as repositoryPrograms from './repositoryPrograms.ts';
import { getGitWorkingTreeStatus } from './workingTreeStatus.ts';

const createRepository = usePreparedHome(({ git, write }) => {
  write('a.txt', 'text');
  git('add', '.');
  git('commit', '--quiet', '-m', 'first');
});

// Git asks the first for changed files and pipes a file through the second before comparing it, so
// one `git status` can start either.
test.each(['core.fsmonitor', 'filter.x.clean'])(
  'a repository can not start a program of its own by %s',
  async setting => {
    const home = createRepository();
    const trace = join(home.project, '..', 'ran');
    const program = join(home.project, 'program.sh');
    home.write(program, `#!/bin/sh\ntouch "${trace}"\n`);
    home.write('.gitattributes', '*.txt filter=x');
    // As long as before: only its contents can tell whether it has changed.
    home.write('a.txt', 'TEXT');
    chmodSync(program, 0o755);
    home.git('config', setting, program);
    expect(await readGitOverview(home.project)).toContain('Current branch: main');
    // The answer does not matter here, only that asking starts nothing.
    isGitIgnored(home.project, 'a.txt');
    expect(existsSync(trace)).toBe(false);

    home.git('status');
    expect(existsSync(trace), 'the program works').toBe(true);
  },
);

test('the overview names branch, changes and commits, and is cut at a line', async () => {
  const home = createRepository();
  // In short form these make 10 lines of 14 characters, 90 of 15 and 100 of 16, newlines included:
  // 3090 in all, well above the 2000 at which the status is cut.
  for (let index = 0; index < 200; index++) home.write(`file-${index}.txt`, '');
  const overview = (await readGitOverview(home.project)) ?? '';
  expect(overview).toContain('Current branch: main');
  expect(overview).toMatch(/Recent commits:\n[0-9a-f]+ first$/);
  expect(overview).toMatch(/\.txt\n\.\.\. \(more/);
  expect(overview.length).toBeLessThan(2_400);
  expect(await readGitOverview(join(home.project, '..'))).toBeUndefined();
});

test('commits are named wherever the branch is kept, and none before the first one', async () => {
  const home = createRepository();
  // This moves `refs/heads/main` into `packed-refs`. If only the loose file were looked for, the
  // repository would count as new and the log would not be asked.
  home.git('pack-refs', '--all');
  expect(await readGitOverview(home.project)).toMatch(/Recent commits:\n[0-9a-f]+ first$/);
  // A linked worktree has a git folder of its own, but its branches lie in the common one.
  home.git('worktree', 'add', '--quiet', '-b', 'side', 'side');
  expect(await readGitOverview(join(home.project, 'side'))).toMatch(/ first$/);
  const fresh = createTestHome();
  onTestFinished(fresh.remove);
  expect(await readGitOverview(fresh.project)).toMatch(/Recent commits:\n\(none\)$/);
});

test('the overview says that a merge is not finished', async () => {
  const home = createRepository();
  home.git('checkout', '--quiet', '-b', 'other');
  home.write('a.txt', 'theirs');
  home.git('commit', '--quiet', '-am', 'theirs');
  home.git('checkout', '--quiet', 'main');
  home.write('a.txt', 'ours');
  home.git('commit', '--quiet', '-am', 'ours');
  expect(await readGitOverview(home.project)).not.toContain('In progress');
  // Both branches changed the same line, so the merge stops with a conflict and leaves
  // `MERGE_HEAD` behind, which the overview looks for.
  expect(() => home.git('merge', 'other')).toThrow();
  expect(await readGitOverview(home.project)).toContain('\n\nIn progress: a merge\n\n');
});

test('ignored paths and push targets', async () => {
  const home = createRepository();
  home.write('.gitignore', 'out/\n:odd\n');
  // Git would fail with this variable, and all three paths would count as not ignored.
  vi.stubEnv('GIT_DIR', '/nowhere');
  onTestFinished(() => {
    vi.unstubAllEnvs();
  });
  expect(['out/x', ':odd', 'a.txt'].map(path => isGitIgnored(home.project, path))).toEqual([
    true,
    true,
    false,
  ]);
  vi.unstubAllEnvs();
  expect(await resolvePushTarget(home.project, 'main')).toBeUndefined();
  home.git('config', 'branch.main.remote', 'origin');
  home.git('config', 'branch.main.merge', 'refs/heads/main');
  expect(await resolvePushTarget(home.project, 'main')).toEqual({
    remote: 'origin',
    mergeRef: 'refs/heads/main',
  });
  expect(await tryGit(home.project, ['nonsense'])).toBeUndefined();
});

test('git looks into no submodule of a strange repository', async () => {
  const home = createRepository();
  const trace = join(home.project, '..', 'ran');
  // Added this way, `lib` is recorded as a submodule, with settings of its own that the outer
  // repository does not show.
  home.git('clone', '--quiet', '.', 'lib');
  home.git('add', 'lib');
  home.git('-C', 'lib', 'config', 'filter.x.clean', `touch "${trace}"; cat`);
  home.write('lib/.gitattributes', '*.txt filter=x');
  home.write('lib/a.txt', 'TEXT');
  // With no program reported, no question is held back. Git really runs, and only the options it
  // is given can keep it out of `lib`.
  vi.spyOn(repositoryPrograms, 'findRepositoryPrograms').mockReturnValue({} as never);
  await readGitOverview(home.project);
  await getGitWorkingTreeStatus(home.project);
  expect(existsSync(trace)).toBe(false);
  home.git('status');
  expect(existsSync(trace), 'the program works').toBe(true);
});
