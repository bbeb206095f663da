/*
 * Checks where Storage places files and which paths it refuses, using real folders and links below
 * a temporary folder. TARN_HOME points into that folder and TARN_RUNTIME_DIR starts unset, so the
 * runtime base falls back to a known place. The cleanup also resets the process-wide runtime base,
 * which is module state and would otherwise reach the next test.
 */
import {
  mkdirSync,
  mkdtempSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { runtimeBaseContext } from '../../runtime/asyncContexts.ts';
import { getProjectHash, Storage } from './storage.ts';

let folder: string;

beforeEach(() => {
  // The system's temporary folder may itself lie behind a link. Results with links resolved are
  // compared with paths built from this one, so it is resolved first.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'tarn-storage-')));
  vi.stubEnv('TARN_HOME', join(folder, 'home'));
  vi.stubEnv('TARN_RUNTIME_DIR', undefined);
});

afterEach(() => {
  Storage.setRuntimeBaseDir(undefined);
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

describe('the runtime base', () => {
  const base = () => Storage.getRuntimeBaseDir();

  test('goes from the pinned flow over the variable and the flow to the process', () => {
    expect(base()).toBe(join(folder, 'home'));
    Storage.setRuntimeBaseDir('/process');
    expect(base()).toBe('/process');
    expect(runtimeBaseContext.run({ dir: '/flow', pinned: false }, base)).toBe('/flow');
    // A flow without a directory still hides the process-wide /process and falls back to the home
    // folder.
    expect(runtimeBaseContext.run({ pinned: false }, base)).toBe(join(folder, 'home'));
    vi.stubEnv('TARN_RUNTIME_DIR', '/variable');
    expect(runtimeBaseContext.run({ dir: '/flow', pinned: false }, base)).toBe('/variable');
    expect(Storage.runWithRuntimeBaseDir('out', '/proj', base)).toBe('/proj/out');
  });

  test('stays with a flow after a wait, while others have their own', async () => {
    const afterWait = async () => {
      // The wait makes both flows overlap: with one shared variable, both would then read /two.
      await new Promise(setImmediate);
      return new Storage('/p').getProjectTempDir();
    };
    const [one, two] = await Promise.all([
      Storage.runWithResolvedRuntimeBaseDir('/one', afterWait),
      Storage.runWithResolvedRuntimeBaseDir('/two', afterWait),
    ]);
    expect([one, two]).toEqual([
      expect.stringMatching(/^\/one\/tmp\//),
      expect.stringMatching(/^\/two\/tmp\//),
    ]);
  });
});

test('every project has a key of its own that is a plain file name', () => {
  const roots = [
    '/a/b-c',
    '/a/b/c',
    '/x/app',
    '/y/app',
    '/',
    '/x/übung & mehr',
    `/x/${'l'.repeat(90)}`,
  ];
  // /x/app and /y/app both reduce to app, so the digest alone separates them. The root has no base
  // name and is called root, and the 90 letters are cut to 40.
  const keys = roots.map(getProjectHash);
  expect(new Set(keys).size).toBe(roots.length);
  for (const key of keys) expect(key).toMatch(/^[\w.-]{1,40}-[0-9a-f]{12}$/);

  mkdirSync(join(folder, 'real'));
  symlinkSync(join(folder, 'real'), join(folder, 'link'));
  expect(getProjectHash(join(folder, 'link'))).toBe(getProjectHash(join(folder, 'real')));
});

test('an id cannot lead out of its folder', () => {
  expect(() => new Storage('/p').getWorkflowRunSnapshotPath('../../x')).toThrow();
  // Unlike a run id, a session id is rewritten instead of refused: ../../x becomes ..-..-x plus a
  // digest. The digest also keeps a/b, reduced to a-b, apart from the id a-b, which is used
  // unchanged.
  expect(Storage.getDebugLogPath('../../x')).toMatch(/\/debug\/[^/]+\.log$/);
  expect(Storage.getDebugLogPath('a/b')).not.toBe(Storage.getDebugLogPath('a-b'));
});

describe('the plans folder', () => {
  test('lies in the project or in the user folder', () => {
    expect(Storage.getPlansDir(folder, '  ')).toBe(join(folder, 'home', 'plans'));
    expect(Storage.getPlansDir(folder, 'docs/plans')).toBe(join(folder, 'docs', 'plans'));
    expect(() => Storage.getPlansDir(undefined, 'docs')).toThrow(/^projectRoot is required/);
  });

  test.each(['../plans', 'out/plans', '~/plans'])('%s would leave the project', configured => {
    const root = join(folder, 'project');
    mkdirSync(root);
    // The link leads to the project's parent, so out/plans looks as if it were inside until the
    // link is resolved.
    symlinkSync(folder, join(root, 'out'));
    expect(() => Storage.getPlansDir(root, configured)).toThrow(
      'plansDirectory must resolve within the project root.',
    );
  });
});

test('the missing rest of a path follows the real path of what exists', () => {
  mkdirSync(join(folder, 'real'));
  symlinkSync(join(folder, 'real'), join(folder, 'link'));
  writeFileSync(join(folder, 'file'), '');
  const through = Storage.resolvePathThroughExistingAncestor;
  expect(through(join(folder, 'link', 'a', 'b'))).toBe(join(folder, 'real', 'a', 'b'));
  // Only ENOENT makes the search climb to the parent. Below a regular file the lookup fails with
  // ENOTDIR, which is passed on.
  expect(() => through(join(folder, 'file', 'a'))).toThrow('ENOTDIR');
});

describe('the landing of an audit', () => {
  test('is taken over as a private folder, never through a planted link', () => {
    mkdirSync(join(folder, 'open'), { mode: 0o755 });
    symlinkSync(join(folder, 'open'), join(folder, 'planted'));
    // mkdirSync reports EEXIST for the link, and lstatSync then looks at the link itself, not at
    // the folder behind it.
    expect(() => Storage.adoptDirectory(join(folder, 'planted'), 'landing')).toThrow(
      'is not a directory',
    );
    expect(() => Storage.adoptDirectory(join(folder, 'missing', 'a'), 'landing')).toThrow('ENOENT');
    expect(Storage.adoptDirectory(join(folder, 'open'), 'landing')).toBe(join(folder, 'open'));
    expect(statSync(join(folder, 'open')).mode & 0o777).toBe(0o700);
  });

  test('lies outside of the audited repository', () => {
    const check = Storage.assertAuditLandingIsOutsideRepo;
    writeFileSync(join(folder, 'file'), '');
    const unresolvable = join(folder, 'file', 'landing');
    expect(() => check(join(folder, 'repo', 'x'), join(folder, 'repo'))).toThrow(
      'resolves inside the audited project root',
    );
    // Must not throw: before the final check a failed lookup is swallowed, and adoption is left to
    // reject the folder.
    check(unresolvable, join(folder, 'repo'));
    expect(() => check(unresolvable, join(folder, 'repo'), true)).toThrow('could not be validated');
  });
});
