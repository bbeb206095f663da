/** Puts a new version in the place of a standalone installation, or leaves everything as it is. */
import { spawn } from 'node:child_process';
import { constants, existsSync, renameSync } from 'node:fs';
import {
  copyFile,
  link,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  rename,
  rm,
  writeFile,
} from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { isPidAlive } from '@tarn-code/core/utils/process/processIdentity';
import semver from 'semver';
import { isSandboxRunning } from '../../sandbox/sandboxState.ts';
import { extractArchive } from './archiveExtraction.ts';
import {
  cleanupFirstTimeMigrationArtifacts,
  describeSetup,
  type FirstTimeSetup,
  setUpCommand,
  surfaceBinWrapperWarnings,
} from './firstTimeSetup.ts';
import { detectTarget, isStandaloneInstallDir, isWindowsTarget } from './installation.ts';
import { downloadText, downloadToFile, resolveUpdateBaseUrl } from './releaseDownload.ts';
import { verifySignature } from './releaseSignature.ts';
import { smokeTest } from './smokeTest.ts';
import { acquireLock, getUpdateLockPath, releaseLock } from './updateLock.ts';

export interface StandaloneUpdateResult {
  /** On Windows the new version takes its place when the program has ended. */
  isDeferred: boolean;
  /** For the user to know. */
  notes: string[];
}

export interface StandaloneUpdateOptions {
  currentVersion: string;
  publicKey?: string;
  env?: NodeJS.ProcessEnv;
}

export async function updateStandaloneInstallation(
  installDir: string,
  version: string,
  { currentVersion, publicKey, env }: StandaloneUpdateOptions,
): Promise<StandaloneUpdateResult> {
  const lockPath = getUpdateLockPath(installDir);
  if (!(await acquireLock(lockPath, installDir))) {
    throw new Error('Another update of this installation is running.');
  }
  let workDir: string | undefined;
  try {
    await removeUpdateLeftovers(installDir);
    workDir = await mkdtemp(`${installDir}.update-${process.pid}-`);
    const candidate = await prepareRelease(workDir, version, currentVersion, publicKey);
    const setup = await setUpCommand(installDir, env);
    try {
      await swapIn(candidate, installDir);
    } catch (error) {
      await cleanupFirstTimeMigrationArtifacts(setup);
      throw error;
    }
    return report(setup);
  } finally {
    if (workDir) await removeIfPossible(workDir);
    await releaseLock(lockPath);
  }
}

function report(setup: FirstTimeSetup): StandaloneUpdateResult {
  return {
    isDeferred: process.platform === 'win32',
    notes: [...describeSetup(setup), ...surfaceBinWrapperWarnings(setup)],
  };
}

/** Gives the folder of a release that was signed by its maker, is whole, and runs here. */
async function prepareRelease(
  workDir: string,
  version: string,
  currentVersion: string,
  publicKey: string | undefined,
): Promise<string> {
  const base = resolveUpdateBaseUrl();
  const target = detectTarget();
  const versionPath = `v${version}`;
  const download = (name: string) => downloadText(versionPath, name, base);
  const checksums = await download('SHA256SUMS');
  verifySignature(checksums, await download('SHA256SUMS.sig'), publicKey);

  const archiveName = getArchiveName(target);
  const expected = findDigest(checksums, archiveName);
  const archive = join(workDir, archiveName);
  const digest = await downloadToFile(versionPath, archiveName, archive, base);
  if (digest !== expected) throw new Error(`${archiveName} does not have the digest of SHA256SUMS`);

  const extracted = join(workDir, 'extracted');
  await mkdir(extracted);
  await extractArchive(archive, extracted, target);
  const [root = '', ...others] = await readdir(extracted);
  const candidate = join(extracted, root);
  if (others.length > 0 || !isStandaloneInstallDir(candidate)) {
    throw new Error(`${archiveName} holds no installation of Tarn Code for this machine`);
  }
  const printed = await smokeTest(candidate, target);
  // The signature covers the files, and not the name under which they are offered.
  if (printed !== version) {
    throw new Error(`Version ${version} was asked for, but the release is ${printed}`);
  }
  if (semver.lt(printed, semver.coerce(currentVersion) ?? currentVersion)) {
    throw new Error(`The release ${printed} is older than the running version ${currentVersion}`);
  }
  return candidate;
}

export function getArchiveName(target: string): string {
  return `tarn-${target}${isWindowsTarget(target) ? '.zip' : '.tar.gz'}`;
}

/** A line holds the digest, two blanks and the name. */
function findDigest(checksums: string, name: string): string {
  for (const line of checksums.split(/\r?\n/)) {
    const [, digest, file] = /^([0-9a-f]{64}) {2}(.+)$/.exec(line) ?? [];
    if (digest && file === name) return digest;
  }
  throw new Error(`SHA256SUMS has no line for ${name}`);
}

async function swapIn(candidate: string, installDir: string): Promise<void> {
  if (process.platform === 'win32') {
    const pending = `${installDir}.new`;
    await rename(candidate, pending);
    try {
      return await swapAfterExit(installDir);
    } catch (error) {
      // Without the script it would keep every later update from its work.
      await rm(pending, { recursive: true, force: true, maxRetries: 3 });
      throw error;
    }
  }
  await keepFilesOfRunningSessions(installDir, candidate);
  const old = `${installDir}.old-${process.pid}`;
  // Nothing may come between the two: whoever starts the program then finds none.
  renameSync(installDir, old);
  try {
    renameSync(candidate, installDir);
  } catch (error) {
    renameSync(old, installDir);
    throw error;
  }
  // What still runs has its files open, and finds those that it loads later in the new folder. Only a
  // container goes on with the old one, wherever that lies now.
  if (!isSandboxRunning()) await removeIfPossible(old);
}

/**
 * A running session loads further parts of its version by name. The names differ between versions, so
 * those of the old one can lie beside the new ones until the next update.
 */
async function keepFilesOfRunningSessions(oldDir: string, newDir: string): Promise<void> {
  const library = join(oldDir, 'lib');
  const { files = [] } = JSON.parse(await readFile(join(library, 'package.json'), 'utf8'));
  for (const file of files) {
    const kept = join(newDir, 'lib', String(file));
    if (dirname(String(file)) !== 'dist' || existsSync(kept)) continue;
    const old = join(library, String(file));
    await link(old, kept)
      // Phones and some file systems know no second names.
      .catch(() => copyFile(old, kept, constants.COPYFILE_EXCL))
      .catch(error => logger.debug(`${file} is not kept for running sessions:`, error));
  }
}

async function swapAfterExit(installDir: string): Promise<void> {
  const script = join(dirname(installDir), 'tarn-update.bat');
  await writeFile(script, buildSwapScript(installDir, process.pid));
  // Blanks and brackets in the path would be read by the shell.
  const child = spawn('cmd.exe', ['/d', '/c', basename(script)], {
    cwd: dirname(script),
    detached: true,
    stdio: 'ignore',
    windowsHide: true,
  });
  await new Promise((done, reject) => child.once('spawn', done).once('error', reject));
  await writeFile(`${installDir}.deferred`, String(child.pid));
  child.unref();
}

/** Windows replaces no file of a running program. */
export function buildSwapScript(installDir: string, pid: number): string {
  // A percent sign in the path would begin a variable.
  const dir = installDir.replaceAll('%', '%%');
  return [
    '@echo off',
    // The script is written in UTF-8, and user names hold any letter.
    'chcp 65001 >nul',
    ':wait',
    `tasklist /fi "PID eq ${pid}" 2>nul | find " ${pid} " >nul`,
    'if not errorlevel 1 (',
    '  ping -n 2 127.0.0.1 >nul',
    '  goto wait',
    ')',
    `move "${dir}" "${dir}.old-${pid}" >nul`,
    // Another session may still hold its files.
    'if errorlevel 1 (',
    '  ping -n 6 127.0.0.1 >nul',
    '  goto wait',
    ')',
    `move "${dir}.new" "${dir}" >nul`,
    `if errorlevel 1 move "${dir}.old-${pid}" "${dir}" >nul`,
    `rmdir /s /q "${dir}.old-${pid}" 2>nul`,
    `del "${dir}.deferred"`,
    '(goto) 2>nul & del "%~f0"',
    '',
  ].join('\r\n');
}

/** What updates have left that were killed, beside the installation. */
export async function removeUpdateLeftovers(installDir: string): Promise<void> {
  const folder = dirname(installDir);
  const prefix = basename(installDir);
  for (const name of await readdir(folder)) {
    if (!name.startsWith(prefix)) continue;
    const pid = /^\.(?:update-([1-9]\d*)-\w{6}|old-([1-9]\d*))$/.exec(name.slice(prefix.length));
    if (!pid || isPidAlive(Number(pid[1] ?? pid[2])) || (pid[2] && isSandboxRunning())) continue;
    await removeIfPossible(join(folder, name));
  }
}

/** What can't be removed now is left for the next update or tidying. */
async function removeIfPossible(path: string): Promise<void> {
  await rm(path, { recursive: true, force: true, maxRetries: 3 }).catch(error =>
    logger.warn(`${path} could not be removed:`, error),
  );
}

const logger = createDebugLogger('UPDATE');
