/*
 * Runs the real install, activation and pruning code inside a temporary home, with just the
 * process starter swapped for a fake npm. The fake writes a package below the staging prefix, and
 * a short Node process then supplies the exit code. Results are judged from two sides: the version
 * that findActivePackage reports, and the version folders left on disk. The paths are shared
 * variables, set anew before each test.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { readdirSync, statSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { beforeEach, expect, test } from 'vitest';
import {
  findActivePackage,
  getLauncherRoot,
  getPackageFolder,
  getVersionsFolder,
  noteRunningVersion,
  PACKAGE_NAME,
} from './managedInstallation.ts';
import { installManagedNpmUpdate, removeReplacedVersions } from './managedNpmUpdate.ts';

const home = useTestHome();
let bootstrap: string;
let updateRoot: string;
let launcherRoot: string;

beforeEach(() => {
  // With this variable set, npm is not asked for the path. The value is relative on purpose of the
  // check below, which expects it to reach npm as an absolute path.
  process.env['NPM_CONFIG_GLOBALCONFIG'] = 'npmrc';
  bootstrap = join(home.home, 'base', 'index.js');
  updateRoot = join(home.home, 'updates');
  launcherRoot = getLauncherRoot(updateRoot, bootstrap);
  home.write(bootstrap, '');
  writePackage(join(home.home, 'base'), '1.0.0');
});

function writePackage(folder: string, version: string): void {
  home.write(join(folder, 'package.json'), { name: PACKAGE_NAME, version });
  home.write(join(folder, 'index.js'), '');
  home.write(join(folder, 'dist', 'cli.js'), '');
}

/** Stands in for npm, which puts a package of this version below the prefix that it is given. */
function install(version: string, { delivers = version, exitCode = 0 } = {}): Promise<void> {
  const starter = ((_program: string, args: string[]): ChildProcess => {
    expect(args[args.indexOf('--globalconfig') + 1]).toBe(resolve('npmrc'));
    expect(args.at(-1)).toBe(`${PACKAGE_NAME}@${version}`);
    // A version other than the requested one still comes with exit code 0, so the check of the
    // staged package has to catch it.
    writePackage(getPackageFolder(args[args.indexOf('--prefix') + 1] ?? ''), delivers);
    return spawn(process.execPath, ['-e', `process.exit(${exitCode})`]);
  }) as typeof spawn;
  return installManagedNpmUpdate(version, bootstrap, updateRoot, starter);
}

const findActive = () => findActivePackage(launcherRoot, bootstrap, '1.0.0')?.version;
const listVersions = () => readdirSync(getVersionsFolder(launcherRoot));

test('the newest version counts, and older ones go unless a session runs them', async () => {
  await install('1.1.0');
  expect(findActive()).toBe('1.1.0');
  // Without this note 1.1.0 would go as soon as 1.2.0 is active. 1.2.0 gets no note and goes with
  // 1.3.0.
  noteRunningVersion(launcherRoot, '1.1.0');
  await install('1.2.0');
  await install('1.3.0');
  expect(findActive()).toBe('1.3.0');
  expect(listVersions().sort()).toEqual(['1.1.0', '1.3.0']);

  // The package manager has replaced the base installation.
  const { ctimeMs } = statSync(bootstrap);
  // Two writes can fall into the same tick of the file system's clock, so the file is written
  // again until its ctime has really moved.
  await expect
    .poll(() => {
      home.write(bootstrap, '');
      return statSync(bootstrap).ctimeMs > ctimeMs;
    })
    .toBe(true);
  // The active record holds the ctime that the base had at the update, and it no longer fits.
  expect(findActive()).toBeUndefined();
});

test.each([
  [{ exitCode: 1 }, 'npm install exited with code 1'],
  [{ delivers: '6.6.6' }, `Installed package did not match ${PACKAGE_NAME}@1.2.0`],
])('after an update that ends with %j the last version still counts', async (fault, message) => {
  await install('1.1.0');
  await expect(install('1.2.0', fault)).rejects.toThrow(message);
  expect(findActive()).toBe('1.1.0');
  expect(listVersions()).toEqual(['1.1.0']);
});

test('of several updates at once each ends well, and a damaged version is mended by the next', async () => {
  // The three share one version and one pid. The random end of the staging folder's name keeps
  // them apart until the lock lets them activate in turn.
  await Promise.all([install('1.1.0'), install('1.1.0'), install('1.1.0')]);
  expect(findActive()).toBe('1.1.0');
  const program = join(
    getPackageFolder(join(getVersionsFolder(launcherRoot), '1.1.0')),
    'dist',
    'cli.js',
  );
  home.write(program, 'damaged');
  // The damaged file still exists, so the version passes validation. It is replaced because no
  // session is noted as running it.
  await install('1.1.0');
  expect(home.read(program)).toBe('');
  expect(listVersions()).toEqual(['1.1.0']);
});

test('a version that was replaced while a session ran it goes later', async () => {
  await install('1.1.0');
  const takeBackNote = noteRunningVersion(launcherRoot, '1.1.0');
  await install('1.2.0');
  await removeReplacedVersions(launcherRoot, bootstrap);
  expect(listVersions().sort()).toEqual(['1.1.0', '1.2.0']);
  takeBackNote();
  await removeReplacedVersions(launcherRoot, bootstrap);
  expect(listVersions()).toEqual(['1.2.0']);
});
