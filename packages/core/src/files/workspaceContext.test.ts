/*
 * Runs the workspace checks against real folders and links in a fresh temporary tree, because the
 * answers depend on how the file system resolves them. The cases cover which paths count as
 * inside, when cached answers must be dropped, how roots change and notify listeners, and which
 * error `validatePath` gives. The cleaning of custom ignore file names is tested at the end.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { normalizeTarnCustomIgnoreFileNames } from './ignoreFileNames.ts';
import { validatePath } from './validatePath.ts';
import { WorkspaceContext } from './workspaceContext.ts';

let base: string;
const at = (...parts: string[]) => path.join(base, ...parts);

beforeEach(() => {
  // The temporary folder may itself lie behind a link. Roots are stored by real path, so the
  // expected paths must start from one too.
  base = realpathSync(mkdtempSync(path.join(tmpdir(), 'workspace-')));
  for (const folder of ['project/src', 'outside', 'added'])
    mkdirSync(at(folder), { recursive: true });
  writeFileSync(at('project/a'), '');
  writeFileSync(at('outside/secret'), '');
  symlinkSync(at('outside'), at('project/out'));
  symlinkSync(at('outside/not-yet'), at('project/dangling'));
  symlinkSync(at('project'), at('link-to-project'));
  // The target is relative, so this link leads to itself. Resolving it fails with an error other
  // than a missing file, which `isPathWithinWorkspace` turns into false.
  symlinkSync('loop', at('project/loop'));
});
afterEach(() => rmSync(base, { recursive: true, force: true }));

test.each([
  ['project', true],
  ['project/new/deep/file', true],
  ['link-to-project/new', true],
  ['project-other', false],
  ['project/../outside/secret', false],
  ['project/out/secret', false],
  ['project/out/new/file', false],
  // Writing through a link to a missing file would create it outside.
  ['project/dangling', false],
  ['project/dangling/below', false],
  ['project/loop', false],
  ['project/loop/x', false],
])('%s is inside: %s', (file, isInside) => {
  expect(new WorkspaceContext(at('project')).isPathWithinWorkspace(at(file))).toBe(isInside);
});

test('a file replaced by a link is noticed once the cache is cleared', () => {
  const workspace = new WorkspaceContext(at('project'));
  const config = { getWorkspaceContext: () => workspace };
  validatePath(config, at('project/a'), { allowFiles: true });
  rmSync(at('project/a'));
  symlinkSync(at('outside/secret'), at('project/a'));
  // The first check stored the resolved path of `project/a`; without this call that answer would
  // be used again and the link would pass.
  workspace.clearPathCache();
  expect(() => validatePath(config, at('project/a'), { allowFiles: true })).toThrow(
    'Path is not within workspace',
  );
});

test('folders are added, kept and removed by their real path', () => {
  const workspace = new WorkspaceContext(at('link-to-project'));
  let changes = 0;
  const unsubscribe = workspace.onDirectoriesChanged(() => changes++);
  workspace.addDirectory(at('added'));
  workspace.addDirectory('added', base);
  workspace.addDirectory(at('missing'));
  expect(workspace.getDirectories()).toEqual([at('project'), at('added')]);
  // Of three calls one counts: the second resolves to the same folder, so the sets stay equal, and
  // the missing folder is skipped.
  expect(changes).toBe(1);

  const moved = WorkspaceContext.resolveRootDirectories(at('outside'));
  workspace.applyRootDirectories(moved);
  expect(workspace.getDirectories()).toEqual([at('outside'), at('added')]);
  expect(workspace.removeDirectory(at('outside'))).toBe(false);
  rmSync(at('added'), { recursive: true });
  // The folder is gone and can't be resolved, so it is matched by its absolute path.
  expect(workspace.removeDirectory(at('added'))).toBe(true);
  expect(() => workspace.setDirectories([at('project'), at('added')])).toThrow(
    `Directory does not exist: ${at('added')}`,
  );
  expect(workspace.getDirectories()).toEqual([at('outside')]);
  // One each for adding, moving and removing. `setDirectories` throws while resolving, before it
  // replaces a root.
  expect(changes).toBe(3);
  unsubscribe();
});

describe('validatePath', () => {
  test.each([
    ['project/src', {}, undefined],
    ['project/a', {}, 'Path is not a directory: '],
    ['project/a', { allowFiles: true }, undefined],
    ['project/none', { allowExternalPaths: true }, 'Path does not exist: '],
    ['outside/none', { allowExternalPaths: true }, undefined],
    ['outside', {}, 'Path is not within workspace'],
  ])('%s with %o', (file, options, message) => {
    const workspace = new WorkspaceContext(at('project'));
    const run = () => validatePath({ getWorkspaceContext: () => workspace }, at(file), options);
    if (message) expect(run).toThrow(message);
    else expect(run).not.toThrow();
  });
});

test('custom ignore files are cleaned', () => {
  // The first three all become `a/b`, which is kept once. `h..i` stays because its dots are not a
  // path segment of their own.
  const given = ['a\\b', ' a/b ', 'a/b', '/c', '../d', 'e/../f', '.tarnignore', '', 'g\0', 'h..i'];
  expect(normalizeTarnCustomIgnoreFileNames(given)).toEqual(['a/b', 'h..i']);
});
