/**
 * Empty folders for work that belongs to no project yet. They lie in one folder of the user, which is
 * compared before and after each use: nobody else may put something in its place.
 */
import type { BigIntStats } from 'node:fs';
import { lstat, mkdir, mkdtemp, realpath, rmdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { hasVerifiableInode } from '@tarn-code/core/utils/files/fileIdentity';
import { isSubpath } from '@tarn-code/core/utils/paths/paths';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { hostedService } from '../services/hostedService.ts';

export interface ManagedScratchRoot {
  canonicalRoot: string;
  device: bigint;
  inode: bigint;
}

/** Accepted when the first client wants a scratch workspace, and the same as long as the daemon runs. */
export const scratchRoot = hostedService('scratch folders', ({ registry }: ServeDaemon) => {
  const root = join(Storage.getGlobalTarnDir(), 'scratch');
  return prepareManagedScratchRoot(root, [registry.primaryEntry.workspaceCwd]);
});

export async function prepareManagedScratchRoot(
  root: string,
  startupWorkspaceCwds: readonly string[],
): Promise<ManagedScratchRoot> {
  await mkdir(root, { recursive: true, mode: 0o700 });
  const before = await readRootStats(root);
  const canonicalRoot = await realpath(root);
  const { dev: device, ino: inode } = await readRootStats(canonicalRoot);
  if (!hasVerifiableInode(inode)) {
    throw new Error('Managed scratch root identity cannot be verified on this volume');
  }
  if (before.dev !== device || before.ino !== inode) {
    throw new Error('Managed scratch root identity changed during validation');
  }
  if (startupWorkspaceCwds.some(cwd => isSubpath(canonicalRoot, cwd))) {
    throw new Error('Managed scratch root conflicts with a startup workspace');
  }
  return { canonicalRoot, device, inode };
}

export async function revalidateManagedScratchRoot({
  canonicalRoot,
  device,
  inode,
}: ManagedScratchRoot): Promise<void> {
  const { dev, ino } = await readRootStats(canonicalRoot);
  if (dev !== device || ino !== inode) throw new Error('Managed scratch root identity changed');
  if ((await realpath(canonicalRoot)) !== canonicalRoot) {
    throw new Error('Managed scratch root canonical path changed');
  }
}

export async function createManagedScratchDirectory(root: ManagedScratchRoot): Promise<string> {
  await revalidateManagedScratchRoot(root);
  const folder = await realpath(await mkdtemp(join(root.canonicalRoot, PREFIX)));
  if (!isScratchDirectory(root, folder)) {
    throw new Error('Managed scratch directory escaped its accepted root');
  }
  await revalidateManagedScratchRoot(root);
  return folder;
}

/** The folder of a workspace that was removed. What the user has left in it stays. */
export async function removeEmptyScratchDirectory(
  root: ManagedScratchRoot,
  folder: string,
): Promise<void> {
  if (!isScratchDirectory(root, folder)) return;
  await revalidateManagedScratchRoot(root);
  try {
    await rmdir(folder);
  } catch (error) {
    if (!['ENOTEMPTY', 'EEXIST', 'ENOENT'].some(code => hasErrorCode(error, code))) throw error;
  }
}

function isScratchDirectory({ canonicalRoot }: ManagedScratchRoot, folder: string): boolean {
  return dirname(folder) === canonicalRoot && basename(folder).startsWith(PREFIX);
}

async function readRootStats(path: string): Promise<BigIntStats> {
  const stats = await lstat(path, { bigint: true });
  if (!stats.isDirectory()) {
    throw new Error('Managed scratch root must be a non-symlink directory');
  }
  // Windows keeps the folders of a user to him by other means.
  if (process.platform === 'win32') return stats;
  if (stats.uid !== BigInt(process.getuid?.() ?? 0)) {
    throw new Error('Managed scratch root must be owned by the daemon user');
  }
  if ((stats.mode & 0o077n) !== 0n) {
    throw new Error('Managed scratch root must be accessible only to its owner');
  }
  return stats;
}

const PREFIX = 'scratch-';
