/*
 * Checks which calls the memory scope lets through, how its verdict combines with the session's,
 * and which links it follows. The first table sends calls through evaluateScopedDecision with real
 * memory paths of a test home, the second merges pairs of verdicts. The last test makes links on
 * disk, since the check works on resolved paths.
 */
import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import {
  getAutoMemoryRoot,
  getMemoryBaseDir,
  getUserAutoMemoryRoot,
} from '../store/memoryPaths.ts';
import {
  createPinnedMemoryRoots,
  evaluateScopedDecision,
  isAllowedMemoryPath,
  type MemoryScopeOptions,
  mergePermissionDecision,
} from './memoryPathDecisions.ts';

const home = useTestHome();

const READING = { allowShell: true };
const STRICT = { restrictReadsToMemoryPaths: true, protectPinnedMemory: true };

// Some rows differ in one detail: a wrapped "ls" passes, but not with "touch x" behind it, and
// "Pinned" is protected like "pinned". "default" means that the scope leaves the call to others.
test.each<[MemoryScopeOptions, string, string, string]>([
  [{}, 'run_shell_command', 'ls', 'deny'],
  [READING, 'run_shell_command', 'ls', 'allow'],
  [READING, 'run_shell_command', "bash -c 'ls'", 'allow'],
  [READING, 'run_shell_command', "bash -c 'ls'; touch x", 'deny'],
  [READING, 'run_shell_command', 'rm x', 'deny'],
  [{}, 'read_file', '/etc/passwd', 'default'],
  [STRICT, 'read_file', '/etc/passwd', 'deny'],
  [STRICT, 'read_file', 'USER/a.md', 'allow'],
  [STRICT, 'glob', '/etc', 'default'],
  [{}, 'write_file', 'PROJECT/new/folder/a.md', 'allow'],
  [{}, 'write_file', 'USER/pinned/a.md', 'allow'],
  [STRICT, 'edit', 'USER/pinned/a.md', 'deny'],
  [STRICT, 'write_file', 'PROJECT/Pinned/a.md', 'deny'],
  [{ includeUserMemory: false }, 'write_file', 'USER/a.md', 'deny'],
  [{}, 'write_file', '', 'deny'],
])('%j lets %s of %s: %s', async (options, toolName, subject, decision) => {
  const path = subject
    .replace('USER', getUserAutoMemoryRoot())
    .replace('PROJECT', getAutoMemoryRoot(home.project));
  const context = toolName === 'run_shell_command' ? { command: subject } : { filePath: path };
  // Pinned folders are passed in for each row; whether they are protected depends on the options
  // alone, which is why the same pinned file is allowed with {} and denied with STRICT.
  const pinned = createPinnedMemoryRoots(home.project, true, true);
  const call = { toolName, cwd: home.project, ...context };
  expect(await evaluateScopedDecision(call, home.project, options, pinned)).toBe(decision);
});

test.each([
  ['allow', 'deny', {}, 'deny'],
  ['allow', 'ask', {}, 'ask'],
  ['allow', 'ask', { bypassBaseAskForScopedPaths: true }, 'allow'],
  ['default', 'allow', {}, 'allow'],
  ['deny', 'allow', {}, 'deny'],
] as const)('the scope says %s, the session %s, with %j: %s', (scoped, parent, options, result) => {
  expect(mergePermissionDecision(scoped, parent, options)).toBe(result);
});

test('projects may share a memory by a link between them, and by no other', () => {
  const root = getAutoMemoryRoot(home.project);
  const key = join(root, '..');
  const projects = join(getMemoryBaseDir(), 'projects');
  const outside = join(home.home, 'outside');
  // The folder outside has a "memory" of its own, so the refusal below is due to where the link
  // leads, not to a missing target.
  mkdirSync(join(outside, 'memory'), { recursive: true });
  mkdirSync(join(projects, 'other/memory'), { recursive: true });
  // The link takes the place of the project's own folder, so its memory is really that of "other",
  // which still lies under "projects".
  symlinkSync(join(projects, 'other'), key);
  expect(isAllowedMemoryPath(join(root, 'a.md'), home.project)).toBe(true);

  // The first project's folder is already a link, so the second case needs a project of its own.
  const second = join(home.home, 'second');
  mkdirSync(second);
  symlinkSync(outside, join(getAutoMemoryRoot(second), '..'));
  expect(isAllowedMemoryPath(join(getAutoMemoryRoot(second), 'a.md'), second)).toBe(false);
});
