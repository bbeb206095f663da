/*
 * Checks where memories lie and which paths may be written there without a question, with real
 * folders and links under a test home. Roots come from the path functions, and paths built from
 * them go to judgeMemoryAccess or isTeamAutoMemPath. A plain object with three methods serves as
 * the session where only the judgement counts; a real Config is built where it must find out by
 * itself whether memory is available.
 */
import { mkdirSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test, vi } from 'vitest';
import { Config } from '../../config/config.ts';
import {
  getAutoMemoryRoot,
  getMemoryBaseDir,
  getTeamAutoMemoryRoot,
  getUserAutoMemoryRoot,
  isTeamAutoMemPath,
  judgeMemoryAccess,
} from './memoryPaths.ts';

const home = useTestHome();

// The last value shows that blanks and case are ignored. `repo` is no known scope: it behaves like
// an unset one but gives a warning.
test.each([
  [undefined, true],
  ['', true],
  ['repo', true],
  [' Workspace ', false],
])('two folders of a repository share a memory with scope %j: %s', (scope, isShared) => {
  vi.stubEnv('TARN_CODE_MEMORY_PROJECT_SCOPE', scope);
  // Keeps the warning out of the test's output and lets it be counted.
  const warn = vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  const [one, other] = ['a', 'b'].map(name => getAutoMemoryRoot(join(home.project, name)));
  expect(one === other).toBe(isShared);
  expect(warn.mock.calls.length).toBe(scope === 'repo' ? 1 : 0);
  warn.mockRestore();
});

test('only what really lies in a private memory is written unasked', () => {
  const { project } = home;
  const outside = join(home.home, 'outside');
  const user = getUserAutoMemoryRoot();
  const own = getAutoMemoryRoot(project);
  for (const folder of [outside, user, own]) mkdirSync(folder, { recursive: true });
  symlinkSync(outside, join(user, 'link'));
  // The target doesn't exist yet, so a write through this link would create a file outside the
  // memory.
  symlinkSync(join(outside, 'new.md'), join(user, 'dangling.md'));
  symlinkSync(user, join(project, 'way'));
  const judge = (path: string, isAvailable = true, isTrusted = true) =>
    judgeMemoryAccess(
      {
        isManagedMemoryAvailable: () => isAvailable,
        getProjectRoot: () => project,
        isTrustedFolder: () => isTrusted,
      },
      path,
      'write',
    );
  // `..x` is an ordinary name that merely begins like the parent folder, and `project/new` doesn't
  // exist yet. Neither may stand in the way.
  const inside = [join(user, 'a.md'), join(user, '..x/a.md'), join(own, 'project/new/b.md')];
  expect(inside.map(path => judge(path))).toEqual(['allow', 'allow', 'allow']);
  // A link into the memory is judged by where it leads, just like one that leads out.
  expect(judge(join(project, 'way/a.md'))).toBe('allow');
  // Among these are a sibling that only shares the beginning of the root's name, and the pinned
  // folder, also with a capital letter.
  const others = [
    join(user, 'link/a.md'),
    join(user, 'dangling.md'),
    `${user}x/a.md`,
    join(user, '../a.md'),
    join(user, 'pinned/a.md'),
    join(own, 'project/../Pinned/b/a.md'),
    join(getTeamAutoMemoryRoot(project), 'a.md'),
    join(project, 'a.md'),
    join(getMemoryBaseDir(), 'projects/other/memory/a.md'),
  ];
  // Filtering leaves the paths that were wrongly allowed, so a failure names them.
  expect(others.filter(path => judge(path) === 'allow')).toEqual([]);
  expect(judge(join(user, 'a.md'), false)).toBe('ask');
  // Notes from a folder of strangers stay with it.
  expect([user, own].map(root => judge(join(root, 'a.md'), true, false))).toEqual(['ask', 'allow']);
});

test('a project that brings its own memory folder can not make another folder a memory', () => {
  vi.stubEnv('TARN_CODE_MEMORY_LOCAL', '1');
  const { project } = home;
  const outside = join(home.home, '.ssh');
  mkdirSync(outside);
  mkdirSync(join(project, '.tarn'));
  symlinkSync(outside, join(project, '.tarn/memory'));
  symlinkSync(outside, join(project, '.tarn/team-memory'));
  const session = {
    isManagedMemoryAvailable: () => true,
    getProjectRoot: () => project,
    isTrustedFolder: () => true,
  };
  expect(judgeMemoryAccess(session, join(project, '.tarn/memory/config'), 'write')).toBe('ask');
  const isAvailable = (isTrusted: boolean) =>
    new Config({
      targetDir: project,
      managedAutoMemoryEnabled: true,
      readFolderTrust: () => isTrusted,
    }).isManagedMemoryAvailable();
  // Trust in the folder doesn't help as long as its memory is a link to elsewhere. Once the link
  // is removed below, the same project has a memory again, but only when trusted.
  expect(isAvailable(true)).toBe(false);
  rmSync(join(project, '.tarn/memory'));
  expect([isAvailable(true), isAvailable(false)]).toEqual([true, false]);
  expect(isTeamAutoMemPath(join(project, '.tarn/team-memory/config'), project)).toBe(false);
});

test.each([
  ['vendor', 'vendor', false],
  ['vendor', '', true],
  ['src', 'vendor', true],
  // There, all is as strange.
  ['vendor', '*', true],
])('notes of %s, where "%s" is not trusted: %s', (folder, strange, isAvailable) => {
  // The `.git` folder makes the project the root of a repository, with the tested folder as a part
  // of it.
  for (const name of ['.git', folder]) mkdirSync(join(home.project, name), { recursive: true });
  const config = new Config({
    targetDir: join(home.project, folder),
    managedAutoMemoryEnabled: true,
    // `*` trusts no folder and an empty name trusts each one. Otherwise only a path that ends in
    // the given name is strange.
    readFolderTrust: it => strange !== '*' && (!strange || !it.endsWith(`/${strange}`)),
  });
  expect(config.isManagedMemoryAvailable()).toBe(isAvailable);
});
