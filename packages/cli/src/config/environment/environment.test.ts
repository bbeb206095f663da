/*
 * Checks the rules for values that come from files, against real files in a temporary home folder.
 * The tests of the home overrides import the module again, because it remembers having run; the
 * others use the instance imported at the top. Its key sets and its reporter are shared by the
 * tests that use that instance, so those tests put back what they change.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { DEFAULT_EXCLUDED_ENV_VARS } from '../settingsSchema/sections/otherSettings.ts';
import {
  canApplyParsedEnvKey,
  dotEnvSourcedKeys,
  getUserLevelEnvPaths,
  isFileSourcedEnvKey,
  parseEnvFiles,
  reportRejectedLoaderKeys,
  setLoaderKeyReporter,
} from './environment.ts';

let home: string;

beforeEach(() => {
  // Gives each later dynamic import a fresh homeOverridesResolved flag; with the old one, the
  // second call of preResolveHomeEnvOverrides would return at once.
  vi.resetModules();
  home = mkdtempSync(join(tmpdir(), 'tarn-env-'));
  mkdirSync(join(home, '.tarn'));
  mkdirSync(join(home, 'project', '.tarn'), { recursive: true });
  vi.stubEnv('HOME', home);
  vi.stubEnv('USERPROFILE', home);
  // Stubbing these two also lets afterEach undo what the code under test writes into them.
  vi.stubEnv('TARN_HOME', undefined);
  vi.stubEnv('TARN_RUNTIME_DIR', undefined);
});

afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

function write(path: string, ...lines: string[]): string {
  writeFileSync(join(home, path), lines.join('\n'));
  return join(home, path);
}

test('what a file may set depends on whose it is', () => {
  const keys = ['PLAIN', 'DEBUG', 'GIT_CONFIG_KEY_0', 'git_dir', 'NODE_OPTIONS', 'TARN_CODE_SERVE'];
  const lines = keys.map(key => `${key}=1`);
  const paths = [
    write('project/.env', ...lines),
    write('project/.tarn/.env', ...lines),
    write('.env', ...lines),
  ];
  // The last path is a folder: its read fails and is listed, while the files before it are still
  // parsed.
  const { files, readFailures } = parseEnvFiles(
    [...paths, join(home, 'project')],
    getUserLevelEnvPaths(),
  );
  const applied = (reload: boolean) =>
    files.map(file =>
      keys.filter(key => canApplyParsedEnvKey(file, key, DEFAULT_EXCLUDED_ENV_VARS, { reload })),
    );
  // One row for each file, in the order of the paths. DEBUG is on the excluded list, which binds
  // only the plain project file; the Git variables need a file of the user's own. The last two
  // keys are refused even there.
  expect(applied(false)).toEqual([
    ['PLAIN'],
    ['PLAIN', 'DEBUG'],
    ['PLAIN', 'DEBUG', 'GIT_CONFIG_KEY_0', 'git_dir'],
  ]);
  // A reload also holds back the Git variables, in whichever case they are written.
  expect(applied(true)[2]).toEqual(['PLAIN', 'DEBUG']);
  expect(readFailures).toEqual([
    { path: join(home, 'project'), message: expect.stringContaining('EISDIR') },
  ]);
});

test('the home folder can be moved by a file, whose own file is then read too', async () => {
  write('.env', 'TARN_HOME=~/moved', 'OTHER=1');
  mkdirSync(join(home, 'moved'));
  write('moved/.env', 'TARN_RUNTIME_DIR=/run', 'TARN_HOME=/elsewhere');
  const { preResolveHomeEnvOverrides } = await import('./environment.ts');
  preResolveHomeEnvOverrides();
  // The value is kept as written, tilde included. The moved folder's file is read afterwards, so
  // its own TARN_HOME finds the variable taken and is ignored.
  expect(process.env['TARN_HOME']).toBe('~/moved');
  expect(process.env['TARN_RUNTIME_DIR']).toBe('/run');
  expect(process.env['OTHER']).toBeUndefined();
});

test('a variable that is there, even empty, is not replaced', async () => {
  // Empty is not undefined: the file is still read, but its value is not taken over.
  vi.stubEnv('TARN_RUNTIME_DIR', '');
  write('.env', 'TARN_RUNTIME_DIR=/run');
  const { preResolveHomeEnvOverrides } = await import('./environment.ts');
  preResolveHomeEnvOverrides();
  expect(process.env['TARN_RUNTIME_DIR']).toBe('');
});

test('refused loader variables are reported once for each source', () => {
  const reports: unknown[] = [];
  setLoaderKeyReporter((source, keys) => reports.push([source, ...keys]));
  expect(reportRejectedLoaderKeys('.env', ['A', 'LD_PRELOAD'])).toEqual(['LD_PRELOAD']);
  // The result lists each refused key again, while the reporter hears only of ENV, which is new
  // for this source.
  expect(reportRejectedLoaderKeys('.env', ['LD_PRELOAD', 'ENV'])).toEqual(['LD_PRELOAD', 'ENV']);
  reportRejectedLoaderKeys('settings', ['ENV']);
  setLoaderKeyReporter(undefined);
  expect(reports).toEqual([
    ['.env', 'LD_PRELOAD'],
    ['.env', 'ENV'],
    ['settings', 'ENV'],
  ]);
});

test('a key that came from a file is known, on Windows in any case', () => {
  dotEnvSourcedKeys.add('Image');
  // The exact spelling is missing from the set, and only the Windows branch compares in upper
  // case.
  expect(isFileSourcedEnvKey('IMAGE', 'linux')).toBe(false);
  expect(isFileSourcedEnvKey('IMAGE', 'win32')).toBe(true);
  // The set belongs to the module, so a key left in it would be visible to later tests.
  dotEnvSourcedKeys.delete('Image');
});
