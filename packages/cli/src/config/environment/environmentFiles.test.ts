/*
 * Runs the loading and reloading of the environment against settings, `.env` files and folder
 * trust on disk. The tests write files, load or reload, and then read process.env, which is where
 * the results end up. What a reload may remove depends on the record kept by the load before it,
 * so the order of the steps matters.
 */
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { loadSettings } from '../settings/settingsLoader.ts';
import { isFileSourcedEnvKey } from './environment.ts';
import { reloadEnvironment } from './environmentFiles.ts';

const files = useTestHome();

test('settings can not move the folder in which they were found', () => {
  // The default place, which is the same one.
  delete process.env['TARN_HOME'];
  files.write(files.userFile, { env: { TARN_HOME: '/elsewhere', OTHER: '1' } });
  const { migrationWarnings } = loadSettings(files.project);
  // OTHER shows that the block itself was applied and only the one key was refused.
  expect([process.env['TARN_HOME'], process.env['OTHER']]).toEqual([undefined, '1']);
  expect(migrationWarnings).toEqual([expect.stringContaining("'env.TARN_HOME'")]);
});

test('a reload takes back deleted lines and leaves everything else alone', () => {
  const userEnv = join(files.home, '.env');
  // Set before the load, so the file's value does not win and the key is not recorded as coming
  // from a file.
  process.env['REAL'] = 'real';
  files.write(userEnv, 'REAL=file\nGONE=1\nCHANGED=1\nTAKEN_OVER=1\nEDITOR=vi\n');
  files.write(files.userFile, { env: { BLOCK: '1' } });
  const settings = loadSettings(files.project);
  // The value now differs from the recorded one, so the reload leaves it in place although its
  // line is gone.
  process.env['TAKEN_OVER'] = 'by the program';
  expect(['GONE', 'BLOCK', 'REAL'].map(key => isFileSourcedEnvKey(key))).toEqual([
    true,
    true,
    false,
  ]);

  files.write(userEnv, 'REAL=file\nCHANGED=2\nNEW=1\nEDITOR=emacs\n');
  settings.setValue('User', 'env', { BLOCK: undefined });
  reloadEnvironment(settings.merged, files.project);

  // EDITOR stays 'vi' although the file now says 'emacs': a reload neither takes back nor sets
  // such a key. CHANGED is removed first and can therefore become '2'.
  const names = ['REAL', 'GONE', 'CHANGED', 'TAKEN_OVER', 'EDITOR', 'NEW', 'BLOCK'];
  expect(names.map(name => process.env[name])).toEqual([
    'real',
    undefined,
    '2',
    'by the program',
    'vi',
    '1',
    undefined,
  ]);
  expect(isFileSourcedEnvKey('GONE')).toBe(false);
});

test('around a trusted folder, files count as far as their folders are trusted, too', () => {
  const [first, second] = ['a', 'b'].map(name => join(files.project, name)) as [string, string];
  for (const repository of [first, second]) {
    // Marks the root of the repository, so the search from `sub` goes up this far and finds the
    // outer `.env`.
    files.write(join(repository, '.git/HEAD'), '');
    files.write(join(repository, '.env'), 'ABOVE=1');
    files.write(join(repository, 'sub/.tarn/.env'), 'OWN=1');
  }
  // In the first repository only `sub` is trusted, so the `.env` above it is skipped; in the
  // second the trust covers both folders.
  files.write(files.trustedFoldersFile, { [join(first, 'sub')]: 'TRUST', [second]: 'TRUST' });
  const read = (repository: string) => {
    reloadEnvironment({}, join(repository, 'sub'));
    return ['ABOVE', 'OWN'].map(name => process.env[name]);
  };
  expect([read(first), read(second)]).toEqual([
    [undefined, '1'],
    ['1', '1'],
  ]);
});
