/*
 * Checks `isDestructiveCommand` with two tables: one varies the command under a prompt that
 * permits nothing, the other varies the prompt. The commands are only read, not run.
 */
import { expect, test } from 'vitest';
import { isDestructiveCommand } from './destructiveCommands.ts';

// The folder `/` matters for `git checkout etc`: a file of that name exists there on Unix-like
// systems and no branch does, so it counts as restoring a file. `main` is no file there and passes
// as a branch.
test.for([
  // What throws work away
  ['git reset --hard', true],
  ['git -c a=b -C sub reset --hard HEAD~1', true],
  ['git "reset" --h""ard', true],
  ['sudo git clean -xfd && ls', true],
  ['bash -c "git checkout -- ."', true],
  ['find . | xargs git checkout --', true],
  ['git checkout .', true],
  ['git restore src', true],
  ['git stash drop', true],
  ['git branch -D old', true],
  ['git reset --ha', true],
  ['git checkout -qf', true],
  ['git checkout HEAD~1 a.ts', true],
  ['git checkout etc', true],
  ['git checkout :/', true],
  ['git restore -W -S a.ts', true],
  ['git -c clean.requireForce=false clean -d', true],
  ['git rm -rf src', true],
  ["git submodule foreach 'git reset --hard'", true],
  ["git rebase -x 'git clean -fd' main", true],
  ['git branch -df x', true],
  ['X=--hard; git reset $X', true],
  ['echo --hard | xargs git reset', true],
  ['git clean -fden', true],
  ['git diff | git apply -R', true],
  // A commit of the user, and what others use
  ['git commit --amend --no-edit', true],
  ['terraform destroy -auto-approve', true],
  ['pulumi -C infra destroy', true],
  // Ordinary work
  ['echo "git reset --hard"', false],
  ['git reset --soft HEAD~1', false],
  ['git checkout -b fix origin/main', false],
  ['git checkout main', false],
  ['git rm --cached -f a.ts', false],
  ['git restore --staged a.ts', false],
  ['git clean -n', false],
  ['git clean -fdn -e n', false],
  ['git branch -d merged', false],
  ['git apply fix.patch', false],
  ['git commit -m "reset --hard is dangerous"', false],
  ['git stash list', false],
  ['npm run clean', false],
  ['terraform plan', false],
] as const)('%s: stopped %s', async ([command, isStopped]) => {
  const result = await isDestructiveCommand(command, 'tidy up', '/');
  // A command that may run gives `undefined`, which is turned into false for the comparison.
  expect(result?.blocked ?? false).toBe(isStopped);
});

// The wish and its object have to share a sentence. "Reset the counter. Then commit." has them in
// two and stays stopped. For infrastructure the prompt must also name the tool, which "destroy
// everything" does not.
test.for([
  ['git reset --hard', 'Please discard my local changes', false],
  ['git reset --hard', "don't throw away my work", true],
  ['git reset --hard', 'Reset the counter. Then commit.', true],
  ['git reset --hard', 'Verwirf meine Änderungen', false],
  ['terraform destroy', 'tear down the terraform stack', false],
  ['terraform destroy', 'destroy everything', true],
] as const)('%s after "%s": stopped %s', async ([command, prompt, isStopped]) => {
  expect((await isDestructiveCommand(command, prompt, '/')) !== undefined).toBe(isStopped);
});
