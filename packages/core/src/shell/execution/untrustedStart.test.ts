/*
 * Checks the three outcomes for a command line in a folder: it starts there, it starts in an empty
 * folder, or it does not start at all. Real folders and a real repository are used, since the
 * choice depends on what they contain.
 */
import { execFileSync } from 'node:child_process';
import { appendFileSync, readdirSync } from 'node:fs';
import { devNull } from 'node:os';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { chooseStart } from './untrustedStart.ts';

const home = useTestHome();

test('a status line runs neither the packages nor the git filters of strangers', () => {
  home.write('node_modules/.bin/usage', '');
  const start = (line: string, isTrusted = false) => chooseStart(home.project, line, isTrusted);
  const plain = { folder: home.project, variables: {} };
  expect(start('git branch --show-current')).toEqual(plain);
  // In the home folder, `npx x --fix .` would change all files of the user.
  const elsewhere = start('npx -y usage');
  expect(elsewhere?.variables).toEqual({ GIT_DIR: devNull });
  expect(readdirSync(elsewhere?.folder ?? '')).toEqual([]);
  expect(start('npx -y prettier --write .')).toBeUndefined();

  const strange = join(home.project, 'strange');
  execFileSync('git', ['init', '--quiet', strange]);
  // `core.fsmonitor` names a program that `git status` would run. It is written before the first
  // question about this folder, because answers are remembered by folder and line.
  appendFileSync(join(strange, '.git/config'), '[core]\nfsmonitor = ./x\n');
  const variables = { GIT_DIR: devNull };
  expect(chooseStart(strange, 'git status', false)).toEqual({ folder: strange, variables });
  // These name a repository themselves or drop `GIT_DIR`, so setting the variable would not keep
  // git away from it.
  for (const line of [
    'git --git-dir=.git status',
    'unset GIT_DIR; git status',
    'env -i git status',
  ]) {
    expect(chooseStart(strange, line, false)).toBeUndefined();
  }
  expect(chooseStart(strange, 'npx -y usage', true)).toEqual({ folder: strange, variables: {} });
});
