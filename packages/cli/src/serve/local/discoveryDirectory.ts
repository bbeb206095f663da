import { chmodSync, lstatSync, mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { acquireFolderLease, type FolderLease } from '@tarn-code/core/utils/files/folderLease';

/** By device and inode: a folder that was put into its place since is another one. */
export interface DirectoryIdentity {
  path: string;
  device: number;
  inode: number;
}

/** The folder, its lock or the record isn't as it has to be. Nothing was changed. */
export class LiveDiscoveryStateError extends Error {
  override readonly name = 'LiveDiscoveryStateError';
}

/**
 * Makes the folder ready, and everything above it that is missing. It holds a token, so nobody else may look
 * into it or have prepared it.
 */
export function prepareDiscoveryDirectory(baseDir: string, name: string): DirectoryIdentity {
  const base = createSafely(baseDir);
  const path = join(baseDir, name);
  const found = inspectIfThere(path, { isPrivate: true });
  if (!found) {
    assertSameDirectory(base);
    makePrivateFolder(path);
  }
  assertSameDirectory(base);
  return found ?? inspectDirectory(path, { isPrivate: true });
}

export function inspectDirectory(path: string, { isPrivate = true } = {}): DirectoryIdentity {
  const found = lstatSync(path);
  if (!found.isDirectory()) throw new LiveDiscoveryStateError(`${path} is not a real directory.`);
  if (isPrivate && process.platform !== 'win32') {
    if ((found.mode & 0o777) !== PRIVATE_MODE) {
      throw new LiveDiscoveryStateError(`${path} can be read by others. Run: chmod 700 ${path}`);
    }
    assertOwn(path, found.uid);
  }
  return { path, device: found.dev, inode: found.ino };
}

export function assertSameDirectory(known: DirectoryIdentity): void {
  const { device, inode } = inspectDirectory(known.path, { isPrivate: false });
  if (device === known.device && inode === known.inode) return;
  throw new LiveDiscoveryStateError(`${known.path} was replaced.`);
}

/** Fails with a `FileLockError` while another daemon that lives has it. */
export async function lockDiscoveryDirectory(
  { path }: DirectoryIdentity,
  onLost?: () => void,
): Promise<FolderLease> {
  const lockPath = join(path, '.daemon.lock');
  assertLockShape(lockPath);
  const lease = await acquireFolderLease(path, { lockPath, ...(onLost && { onLost }) });
  try {
    assertLockShape(lockPath);
    return lease;
  } catch (error) {
    lease.release();
    throw error;
  }
}

function assertLockShape(lockPath: string): void {
  try {
    const found = lstatSync(lockPath);
    if (!found.isDirectory()) throw new LiveDiscoveryStateError(`${lockPath} is not a directory.`);
    assertOwn(lockPath, found.uid);
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT')) throw error;
  }
}

function createSafely(path: string): DirectoryIdentity {
  const found = inspectIfThere(path, { isPrivate: false });
  if (found) return found;
  const parentPath = dirname(path);
  if (parentPath === path) throw new LiveDiscoveryStateError(`${path} can't be created.`);
  const parent = createSafely(parentPath);
  assertSameDirectory(parent);
  makePrivateFolder(path);
  assertSameDirectory(parent);
  return inspectDirectory(path, { isPrivate: false });
}

function makePrivateFolder(path: string): void {
  try {
    mkdirSync(path, { mode: PRIVATE_MODE });
    // Some systems add rights of their own to new folders.
    if (process.platform !== 'win32') chmodSync(path, PRIVATE_MODE);
  } catch (error) {
    if (!hasErrorCode(error, 'EEXIST')) throw error;
  }
}

function inspectIfThere(
  path: string,
  options: { isPrivate: boolean },
): DirectoryIdentity | undefined {
  try {
    return inspectDirectory(path, options);
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return undefined;
    throw error;
  }
}

function assertOwn(path: string, uid: number): void {
  if (process.getuid && uid !== process.getuid()) {
    throw new LiveDiscoveryStateError(`${path} belongs to another user.`);
  }
}

const PRIVATE_MODE = 0o700;
