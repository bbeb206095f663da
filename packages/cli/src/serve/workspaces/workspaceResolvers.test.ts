/*
 * Checks how a selector or folder leads to a workspace, and when a runtime may replace another.
 * All tests share real folders with links and one registry, which holds an active primary
 * workspace, one that is draining and an internal one for conversations. The last test makes the
 * draining one active again, so it has to run after the tables.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { createWorkspaceGenerationGuard } from './generationGuard.ts';
import { WorkspaceRegistry } from './workspaceRegistry.ts';
import * as resolvers from './workspaceResolvers.ts';
import type { WorkspaceProvenance, WorkspaceRuntime } from './workspaceRuntime.ts';

/**
 * The temp directory may itself be a link, as on macOS. The resolvers answer with real paths, so
 * the expected ones must be real, too.
 */
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'tarn-workspaces-')));
afterAll(() => rmSync(folder, { recursive: true }));
const [project, other, home] = ['project', 'other', 'home'].map(name => join(folder, name));
mkdirSync(join(project ?? '', 'src'), { recursive: true });
mkdirSync(other ?? '');
symlinkSync(project ?? '', join(folder, 'link'));
// By its spelling it lies in the project, by its real path it doesn't.
symlinkSync(other ?? '', join(project ?? '', 'way-out'));

const makeRuntime = (workspaceId: string, workspaceCwd = '', provenance: WorkspaceProvenance) =>
  ({
    workspaceId,
    workspaceCwd,
    provenance,
    primary: provenance === 'boot',
    registrationIds: [],
    generationGuard: createWorkspaceGenerationGuard(),
    bridge: { hasSession: () => false },
  }) as unknown as WorkspaceRuntime;

const registry = new WorkspaceRegistry();
registry.add(makeRuntime('p', project, 'boot'), '1');
const leaving = registry.add(makeRuntime('o', other, 'registered'), '1');
// add() leaves an entry active. Its runtime stays in place here, which is why the managed resolver
// still finds it.
leaving.state = 'draining';
registry.add(makeRuntime('c', home, 'live-conversation'), '1');

/**
 * Gives the id on success and the error code on failure, so that one table can hold both.
 */
const attempt = (resolve: (...given: [WorkspaceRegistry, string]) => unknown, selector: string) => {
  try {
    return (resolve(registry, selector) as WorkspaceRuntime).workspaceId;
  } catch (error) {
    return (error as { code: string }).code;
  }
};

// The link matches by its real path only. "o" is found but draining, hence unavailable rather than
// a mismatch. "c" is hidden from the first two resolvers, and as it is no absolute path either,
// they reject it.
test.each([
  ['p', 'p', 'p', 'p'],
  [`${folder}/other/../project/`, 'p', 'p', 'p'],
  [`${folder}/link`, 'p', 'p', 'p'],
  ['o', 'workspace_runtime_unavailable', 'o', 'workspace_runtime_unavailable'],
  ['c', 'workspace_mismatch', 'workspace_mismatch', 'c'],
  ['project', 'workspace_mismatch', 'workspace_mismatch', 'workspace_mismatch'],
  ['/elsewhere', 'workspace_mismatch', 'workspace_mismatch', 'workspace_mismatch'],
])(
  '%s: for all routes %s, for what comes to its end %s, with conversations %s',
  (selector, ...expected) => {
    expect([
      attempt(resolvers.resolveWorkspaceRuntime, selector),
      attempt(resolvers.resolveManagedWorkspaceRuntime, selector),
      attempt(resolvers.resolveWorkspaceRuntimeWithLiveCompatibility, selector),
    ]).toEqual(expected);
  },
);

test.each([
  [undefined, project],
  [join(project ?? '', 'src'), join(project ?? '', 'src')],
  [join(project ?? '', 'way-out'), undefined],
  [other, undefined],
  ['', undefined],
  [['a', 'b'], undefined],
])('folder %j lies in the workspace as %s', (cwd, expected) => {
  expect(resolvers.resolveContainedCwdOrFail(project ?? '', cwd)).toBe(expected);
  // Where the strict variant gives nothing, this one falls back to the workspace itself.
  expect(resolvers.resolveContainedCwd(project ?? '', cwd)).toBe(expected ?? project);
});

test('a new runtime takes over only from one that is being replaced, with a number of its own', () => {
  const next = () => makeRuntime('o', other, 'registered');
  expect(() => registry.activateReplacementRuntime(leaving, next(), '2')).toThrow(/transitioning/);
  const first = leaving.current;
  leaving.state = 'transitioning';
  const wrong = makeRuntime('o', project, 'registered');
  expect(() => registry.activateReplacementRuntime(leaving, wrong, '2')).toThrow(/identity/);
  // State and identity are checked before anything is assigned, so a refused runtime leaves the
  // old one in place.
  expect(leaving.current).toBe(first);
  // add() gave out number 1, and the two refused attempts used none up.
  expect(registry.activateReplacementRuntime(leaving, next(), '2').generationId).toBe(2);
  expect(leaving).toMatchObject({ state: 'active', appliedRevision: '2' });
});
