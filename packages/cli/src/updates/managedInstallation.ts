/**
 * Updates of an installation by npm lie in the per-user folder, and the global installation stays as it
 * is: its bootstrap starts the version that counts. It loads this file at every start, so nothing here
 * needs more than the disk.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';

export const PACKAGE_NAME = '@tarn-code/tarn-code';

export const VERSION_PATTERN = /^\d+\.\d+\.\d+(?:-[0-9A-Za-z.-]+)?(?:\+[0-9A-Za-z.-]+)?$/;

/** What an active version was made for. Another installation in its place makes it void. */
export interface ActiveVersionBasis {
  bootstrap: string;
  baseVersion: string;
  bootstrapCtimeMs: number;
}

export function getUpdateRoot(tarnHome: string): string {
  return resolve(process.env['TARN_CODE_MANAGED_NPM_ROOT'] || join(tarnHome, 'updates', 'npm'));
}

/** Each launcher has versions of its own. */
export function getLauncherRoot(updateRoot: string, bootstrap: string): string {
  const name = basename(dirname(bootstrap)).replace(/[^\w.-]+/g, '-');
  return join(updateRoot, `${name}-${digest(bootstrap)}`);
}

/** FNV-1a, since the module for better ones takes longer to load than all of this. */
function digest(text: string): string {
  let hash = 0x811c9dc5;
  for (const byte of Buffer.from(text)) hash = Math.imul(hash ^ byte, 0x01000193);
  return (hash >>> 0).toString(16).padStart(8, '0');
}

export function getActiveRecordPath(launcherRoot: string): string {
  return join(launcherRoot, 'active.json');
}

export function getVersionsFolder(launcherRoot: string): string {
  return join(launcherRoot, 'versions');
}

export function getVersionFolder(launcherRoot: string, version: string): string {
  return join(getVersionsFolder(launcherRoot), version);
}

/** Where npm puts the package below a prefix. */
export function getPackageFolder(prefix: string): string {
  return join(prefix, 'node_modules', ...PACKAGE_NAME.split('/'));
}

/** The version that a launcher runs in place of its own, or nothing. */
export function readActiveVersion(
  recordPath: string,
  expected: ActiveVersionBasis,
): string | undefined {
  try {
    const record = JSON.parse(readFileSync(recordPath, 'utf8'));
    const isForThis =
      record.bootstrap === expected.bootstrap &&
      record.baseVersion === expected.baseVersion &&
      record.bootstrapCtimeMs === expected.bootstrapCtimeMs;
    const isVersion = typeof record.version === 'string' && VERSION_PATTERN.test(record.version);
    return isForThis && isVersion ? record.version : undefined;
  } catch {
    return undefined;
  }
}

/** The package that counts for a launcher, or nothing when that is its own. */
export function findActivePackage(
  launcherRoot: string,
  bootstrap: string,
  baseVersion: string,
): { version: string; folder: string } | undefined {
  const recordPath = getActiveRecordPath(launcherRoot);
  // Most installations have none, and then this is all that it costs.
  if (!existsSync(recordPath)) return undefined;
  const bootstrapCtimeMs = statSync(bootstrap).ctimeMs;
  const version = readActiveVersion(recordPath, { bootstrap, baseVersion, bootstrapCtimeMs });
  return version === undefined ? undefined : findInstalledPackage(launcherRoot, version);
}

export function findInstalledPackage(
  launcherRoot: string,
  version: string,
): { version: string; folder: string } | undefined {
  const folder = getPackageFolder(getVersionFolder(launcherRoot, version));
  return existsSync(join(folder, 'index.js')) ? { version, folder } : undefined;
}

/**
 * Keeps a version from being removed while this process runs it. Gives what takes that back, for one that
 * can't be started.
 */
export function noteRunningVersion(launcherRoot: string, version: string): () => void {
  const note = join(getRunningFolder(launcherRoot), `${process.pid}@${version}`);
  try {
    mkdirSync(dirname(note), { recursive: true });
    writeFileSync(note, '');
    return () => rmSync(note, { force: true });
  } catch {
    // Where nothing can be written, nothing is removed either.
    return () => {};
  }
}

export function getRunningFolder(launcherRoot: string): string {
  return join(launcherRoot, 'running');
}

/**
 * Which launcher started this process. A variable would be inherited by another copy of the program,
 * started by a shell of this one, and that copy would then update this one.
 */
export function setBootstrapPath(path: string): void {
  launch[BOOTSTRAP] = path;
}

export function getBootstrapPath(): string | undefined {
  return launch[BOOTSTRAP];
}

// The launcher and the version that it starts are two programs in one process.
const BOOTSTRAP = Symbol.for('tarn.bootstrap');
const launch: typeof globalThis & { [BOOTSTRAP]?: string } = globalThis;
