/*
 * Fixes which command lines count as a mere look over the repository: every program in the line
 * must qualify, and a path given to git diff, with or without a separator, rules it out.
 */
import { expect, test } from 'vitest';
import { isGitOverviewInspectionCommand } from './gitOverviewCommands.ts';

test.each([
  ['git status && git diff --stat', true],
  ['git -C repo --no-pager status', true],
  ['GIT STATUS', true],
  ['git diff HEAD~1', true],
  ['git diff main...HEAD', true],
  ['git diff --', true],
  ['git diff main -- a', false],
  ['git diff -- src/a', false],
  ['git diff src/a.ts', false],
  ['git log', false],
  ['git status; rm -rf build', false],
  ['git diff-tree HEAD', false],
  [' ; ', false],
])('%s -> %s', (command, isOverview) => {
  expect(isGitOverviewInspectionCommand(command)).toBe(isOverview);
});
