/** Installs a new version beside the global installation, which stays as it is. */
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import {
  lstat,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  rename,
  rm,
  stat,
  writeFile,
} from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { withFileLock } from '@tarn-code/core/utils/files/fileLock';
import { isPidAlive } from '@tarn-code/core/utils/process/processIdentity';
import semver from 'semver';
import {
  findActivePackage,
  getActiveRecordPath,
  getBootstrapPath,
  getLauncherRoot,
  getPackageFolder,
  getRunningFolder,
  getUpdateRoot,
  getVersionFolder,
  getVersionsFolder,
  PACKAGE_NAME,
} from './managedInstallation.ts';
import { getNpmCliPath, runGlobalNpm } from './updateCheck.ts';

export interface BaseInstallation {
  version: string;
  ctimeMs: number;
}

/**
 * Carries what was found out before npm runs over to the activation. Version and ctime of the base
 * are read at that early point, so the active record describes the base from which the update
 * started, even if that is replaced during the download.
 */
export interface PreparedManagedUpdate {
  stagingDir: string;
  versionDir: string;
  launcherRoot: string;
  baseVersion: string;
  bootstrapCtimeMs: number;
  /** For the package manager. */
  installArgs: string[];
}

function getDefaultBootstrap(): string {
  const path = getBootstrapPath() ?? process.env['TARN_CODE_CLI'];
  if (path) return path;
  throw new Error('Unable to identify the base Tarn Code npm installation');
}

/**
 * Prepares, runs npm in a staging folder, then activates. Preparation stands outside the try
 * because a failure there hands back no staging folder to remove. Until the activation, the
 * version in use and its record stay untouched.
 */
export async function installManagedNpmUpdate(
  version: string,
  bootstrapPath: string = getDefaultBootstrap(),
  updateRoot: string = getUpdateRoot(Storage.getGlobalTarnDir()),
  startProcess: typeof spawn = spawn,
): Promise<void> {
  const prepared = await prepareManagedNpmUpdate(version, bootstrapPath, updateRoot);
  try {
    await runInstall(prepared, startProcess);
    await activate(prepared, version, resolve(bootstrapPath));
  } catch (error) {
    // If activation fails after its rename, this folder is already gone. With force that is no
    // error, and the first error is the one that gets out.
    await rm(prepared.stagingDir, { recursive: true, force: true, maxRetries: 3 });
    throw error;
  }
}

export async function prepareManagedNpmUpdate(
  version: string,
  bootstrapPath: string = getDefaultBootstrap(),
  updateRoot: string = getUpdateRoot(Storage.getGlobalTarnDir()),
): Promise<PreparedManagedUpdate> {
  // The version becomes part of folder names and of the npm argument, so just the normal form
  // passes: "1.2.0" does, while "v1.2.0", "latest" and "../x" do not.
  if (semver.valid(version) !== version) throw new Error(`"${version}" is no version.`);
  const bootstrap = resolve(bootstrapPath);
  // Both reads can throw, and at this point nothing has been created that would need removal.
  const base = await readBaseInstallation(bootstrap);
  const globalConfig = await resolveNpmGlobalConfigPath();

  const launcherRoot = getLauncherRoot(updateRoot, bootstrap);
  const versionDir = getVersionFolder(launcherRoot, version);
  const versionsDir = getVersionsFolder(launcherRoot);
  await mkdir(versionsDir, { recursive: true, mode: 0o700 });
  await cleanupOrphanedManagedNpmUpdateArtifacts(launcherRoot, versionsDir);
  // For version 1.2.0 and pid 4321 this gives a name like .1.2.0-4321-aB3xYz. The cleanup reads
  // the pid back from it, and the leading dot keeps removeUnusedVersions from taking a running
  // update for an installed version. Lying beside the final folder, it can be put in place by a
  // rename.
  const stagingDir = await mkdtemp(join(versionsDir, `.${version}-${process.pid}-`));
  return {
    stagingDir,
    versionDir,
    launcherRoot,
    baseVersion: base.version,
    bootstrapCtimeMs: base.ctimeMs,
    installArgs: [
      'install',
      '--globalconfig',
      globalConfig,
      '--prefix',
      stagingDir,
      '--global=false',
      '--no-save',
      '--package-lock=false',
      '--no-audit',
      '--no-fund',
      `${PACKAGE_NAME}@${version}`,
    ],
  };
}

export async function readBaseInstallation(bootstrapPath: string): Promise<BaseInstallation> {
  const manifest = await readManifest(dirname(bootstrapPath));
  if (manifest?.name !== PACKAGE_NAME || typeof manifest.version !== 'string') {
    throw new Error('Unable to identify the base Tarn Code npm installation');
  }
  // The ctime is that of the bootstrap file, not of the manifest. It changes when the file is
  // written anew, even if the version stays the same.
  return { version: manifest.version, ctimeMs: (await stat(bootstrapPath)).ctimeMs };
}

/** With a prefix of its own npm would look for this file there, and miss registry and proxy. */
export async function resolveNpmGlobalConfigPath(): Promise<string> {
  const given = process.env['NPM_CONFIG_GLOBALCONFIG'];
  // npm runs in the staging folder, where a relative path would mean something else.
  if (given) return resolve(given);
  const path = await runGlobalNpm(['config', 'get', 'globalconfig', '--global'], undefined, 10_000);
  // An unset value can arrive as one of these words, which must not be taken for a path.
  if (path === '' || path === 'null' || path === 'undefined') {
    throw new Error('Unable to resolve the global npm configuration');
  }
  return path;
}

function runInstall(
  { stagingDir, installArgs }: PreparedManagedUpdate,
  startProcess: typeof spawn,
): Promise<void> {
  const env = { ...process.env };
  // The child gets another working folder, so a relative user configuration has to be made
  // absolute while the current one still applies. Both spellings occur in environments.
  for (const name of ['NPM_CONFIG_USERCONFIG', 'npm_config_userconfig']) {
    if (env[name]) env[name] = resolve(env[name]);
  }
  return new Promise((done, reject) => {
    const child = startProcess(process.execPath, [getNpmCliPath(), ...installArgs], {
      cwd: stagingDir,
      env,
      windowsHide: true,
      timeout: INSTALL_TIMEOUT_MS,
      stdio: ['ignore', 'ignore', 'inherit'],
    });
    // If the process cannot be started, there may be no exit event, and without this handler the
    // promise would stay open.
    child.once('error', reject);
    // After the timeout the child is killed by a signal. The code is then null, which counts as a
    // failure too.
    child.once('exit', code =>
      code === 0 ? done() : reject(new Error(`npm install exited with code ${code}`)),
    );
  });
}

const INSTALL_TIMEOUT_MS = 10 * 60_000;

/** One after the other: two updates to the same version would remove each other's folder. */
async function activate(
  { stagingDir, versionDir, launcherRoot, ...base }: PreparedManagedUpdate,
  version: string,
  bootstrap: string,
): Promise<void> {
  // A wrong or incomplete package fails here, before the lock is taken and before anything in use
  // is touched.
  await validateInstallation(stagingDir, version);
  const recordPath = getActiveRecordPath(launcherRoot);
  await withFileLock(recordPath, async () => {
    const isThere = await validateInstallation(versionDir, version).then(
      () => true,
      () => false,
    );
    // Asked inside the lock, right before the decision, since sessions come and go during a long
    // download.
    const isRunning = (await listRunningVersions(launcherRoot)).has(version);
    // An intact version that a session runs keeps its files, and the new copy is dropped. In the
    // other cases the new copy takes the place, also when a session runs a version that fails
    // validation.
    if (isThere && isRunning) await rm(stagingDir, { recursive: true, force: true, maxRetries: 3 });
    else {
      // What is there may be damaged, and then this is how the user mends it.
      await rm(versionDir, { recursive: true, force: true, maxRetries: 3 });
      await rename(stagingDir, versionDir);
    }
    const { baseVersion, bootstrapCtimeMs } = base;
    const record = { version, bootstrap, baseVersion, bootstrapCtimeMs };
    // Written beside the record and then renamed over it, so a reader finds either the old record
    // or the new one, never half of one. The pid at the end lets a later cleanup tell whether the
    // writer is still alive.
    const temporary = `${recordPath}.${process.pid}`;
    await writeFile(temporary, `${JSON.stringify(record, null, 2)}\n`, { mode: 0o600 });
    await rename(temporary, recordPath);
    // Comes after the record has been switched. A kill in between leaves a folder too many, not a
    // record that names a removed one.
    await removeUnusedVersions(launcherRoot, version);
  });
}

/**
 * Checks name and version in the manifest, and that the program file exists. It does not read that
 * file, so damaged content passes; activate therefore replaces an idle version even when this
 * check succeeds.
 */
export async function validateInstallation(prefix: string, version: string): Promise<void> {
  const folder = getPackageFolder(prefix);
  const manifest = await readManifest(folder);
  if (manifest?.name !== PACKAGE_NAME || manifest.version !== version) {
    throw new Error(`Installed package did not match ${PACKAGE_NAME}@${version}`);
  }
  await stat(join(folder, 'dist', 'cli.js'));
}

async function readManifest(folder: string): Promise<Record<string, unknown> | undefined> {
  try {
    // Valid JSON may also be null or a number. Object() makes an object of it, so callers can read
    // name and version and get undefined.
    return Object(JSON.parse(await readFile(join(folder, 'package.json'), 'utf8')));
  } catch {
    return undefined;
  }
}

/** Removes versions that have been replaced while sessions still ran them. */
export async function removeReplacedVersions(
  launcherRoot: string,
  bootstrap: string,
): Promise<void> {
  const recordPath = getActiveRecordPath(launcherRoot);
  // Without a record no version was activated here, and the lock is not needed.
  if (!existsSync(recordPath)) return;
  await withFileLock(recordPath, async () => {
    const { version } = await readBaseInstallation(bootstrap);
    const active = findActivePackage(launcherRoot, bootstrap, version);
    // When the record does not count, for instance after the base was replaced, active is
    // undefined and all versions without a live session go.
    await removeUnusedVersions(launcherRoot, active?.version);
  });
}

async function removeUnusedVersions(
  launcherRoot: string,
  active: string | undefined,
): Promise<void> {
  const running = await listRunningVersions(launcherRoot);
  const versionsDir = getVersionsFolder(launcherRoot);
  for (const name of await readdir(versionsDir)) {
    // Names that are not plain versions stay, among them the staging folders of updates still
    // under way.
    if (semver.valid(name) !== name || name === active || running.has(name)) continue;
    // One folder that cannot be removed must not stop the others or fail the update. It stays for
    // a later run.
    await rm(join(versionsDir, name), { recursive: true, force: true }).catch(() => {});
  }
}

/** A session of an older version still loads its files. */
async function listRunningVersions(launcherRoot: string): Promise<Set<string>> {
  const running = new Set<string>();
  const folder = getRunningFolder(launcherRoot);
  for (const name of await readdir(folder).catch(() => [])) {
    const [pid, version = ''] = name.split('@');
    if (isPidAlive(Number(pid))) running.add(version);
    else await rm(join(folder, name), { force: true });
  }
  return running;
}

/** What updates have left that were killed. Never fails. */
export async function cleanupOrphanedManagedNpmUpdateArtifacts(
  launcherRoot: string,
  versionsDir: string,
): Promise<void> {
  for (const name of await readdir(versionsDir).catch(() => [])) {
    // A name that does not match gives an empty version, for which semver.valid returns null, so
    // the next line skips it.
    const [, version = '', pid] = STAGING_NAME.exec(name) ?? [];
    if (semver.valid(version) !== version || isPidAlive(Number(pid))) continue;
    await removeIf(join(versionsDir, name), status => status.isDirectory());
  }
  for (const name of await readdir(launcherRoot).catch(() => [])) {
    // These are temporary records whose writer died before the rename. The record itself has no
    // number at the end and does not match.
    const pid = /^active\.json\.([1-9]\d*)$/.exec(name)?.[1];
    if (pid === undefined || isPidAlive(Number(pid))) continue;
    await removeIf(join(launcherRoot, name), status => status.isFile());
  }
}

/**
 * The version may contain hyphens itself: .1.2.0-beta.1-4321-aB3xYz splits into 1.2.0-beta.1 and
 * 4321, as pid and random part are matched from the end.
 */
const STAGING_NAME = /^\.(.+)-([1-9]\d*)-[0-9A-Za-z]{6}$/;

async function removeIf(
  path: string,
  isExpected: (status: Awaited<ReturnType<typeof lstat>>) => boolean,
): Promise<void> {
  try {
    // lstat does not follow links, so a link under such a name is neither the folder nor the file
    // expected, and stays.
    if (isExpected(await lstat(path))) await rm(path, { recursive: true, force: true });
  } catch {
    // The next update tries again.
  }
}
