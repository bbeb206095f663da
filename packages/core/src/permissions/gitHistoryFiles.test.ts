/*
 * Builds a throwaway repository with real git and checks that the listed files follow its history,
 * including after a commit has been erased.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { listHistoryFiles } from './gitHistoryFiles.ts';

test('the history is followed, also where known commits are gone', async () => {
  const folder = realpathSync.native(mkdtempSync(join(tmpdir(), 'history-')));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // The identity is passed along, so commits work without any git settings of the user.
  const git = (...words: string[]) =>
    execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...words], { cwd: folder });
  const commit = (name: string) => {
    writeFileSync(join(folder, name), name);
    git('add', '.');
    git('commit', '-qm', name);
  };
  // A busy machine may need more than one question.
  const expectFiles = (...names: string[]) =>
    vi.waitFor(
      async () => expect((await listHistoryFiles(folder))?.toSorted()).toEqual(names),
      20_000,
    );

  git('init', '-q');
  // Before the first commit the list must be empty; undefined would fail.
  await expectFiles();
  commit('a');
  // The removal goes into the commit of `b`, yet `a` stays listed.
  git('rm', '-q', 'a');
  commit('b');
  await expectFiles('a', 'b');

  // The reset leaves the commit of `b` named by ORIG_HEAD and the reflog; with both gone, gc can
  // prune it at once.
  git('reset', '-q', '--hard', 'HEAD~1');
  rmSync(join(folder, '.git/ORIG_HEAD'));
  git('reflog', 'expire', '--expire=all', '--all');
  git('gc', '-q', '--prune=now');
  commit('c');
  await expectFiles('a', 'c');
});
