/** A clone of `team/app`, and pull request 7 of its author, for scenarios about reviews. */
import { execFileSync } from 'node:child_process';
import { appendFileSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import {
  createFakePrograms,
  type FakePrograms,
} from '@tarn-code/testkit/programs/createFakePrograms';
import { fakeGhForReview, type ReviewedPullRequest } from '@tarn-code/testkit/programs/fakeGh';
import { beforeEach } from 'vitest';
import { runTarn } from './runTarn.ts';
import { endAfterTest, home } from './scenario.ts';

export let programs: FakePrograms;
let authorFolder: string;

/** The user has cloned `team/app`, and its author works in a folder of his own. */
export function usePullRequests(): void {
  beforeEach(() => {
    const root = join(home.project, '..');
    const remote = join(root, 'remote.git');
    authorFolder = join(root, 'author');
    programs = createFakePrograms();
    endAfterTest(programs.remove);
    home.env['PATH'] = programs.path;
    appendFileSync(
      join(home.home, '.gitconfig'),
      `[url "${remote}"]\n\tinsteadOf = https://github.com/team/app\n`,
    );
    home.write('src/a.ts', 'export const a = 1;\n');
    home.write('src/user.ts', "import { a } from './a.js';\nconsole.log(a);\n");
    home.write('src/other.ts', 'export const other = 1;\n');
    home.write('.tarn/review-rules.md', 'No tabs.\n');
    home.git('add', '.');
    home.git('commit', '--quiet', '-m', 'first');
    home.git('clone', '--quiet', '--bare', '.', remote);
    home.git('remote', 'add', 'origin', 'https://github.com/team/app');
    // A working tree of the remote itself: what the author commits needs no push.
    home.git('--git-dir', remote, 'worktree', 'add', '--quiet', '--detach', authorFolder, 'main');
  });
}

export const asAuthor = (...gitArguments: string[]) =>
  execFileSync('git', gitArguments, { cwd: authorFolder, env: home.env, stdio: 'pipe' });

export const authorFile = (name: string) => join(authorFolder, name);

/** What the author has committed is in the main branch. */
export const merge = () => asAuthor('update-ref', 'refs/heads/main', 'HEAD');

/** Commits what the author has written, and shows it as pull request 7. */
export function push(facts: Partial<ReviewedPullRequest> = {}): string {
  asAuthor('add', '--all');
  asAuthor('commit', '--quiet', '--allow-empty', '-m', 'change');
  asAuthor('update-ref', 'refs/pull/7/head', 'HEAD');
  const headRefOid = asAuthor('rev-parse', 'HEAD').toString().trim();
  programs.add('gh', fakeGhForReview({ number: 7, headRefOid, ...facts }));
  return headRefOid;
}

export const review = (step: string[], env: Record<string, string> = {}) =>
  runTarn(['review', ...step], { home, env });

export const planPath = () => join(home.project, '.tarn/tmp/tarn-review-pr-7-plan.json');
export const readPlan = () => JSON.parse(readFileSync(planPath(), 'utf8'));
