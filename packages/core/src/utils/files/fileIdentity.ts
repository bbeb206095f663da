// Between checking a path and opening it, another program may put another file there. Device and
// inode say whether it is still the same one. Statuses are read as `bigint`, since inode numbers
// pass 2^53.
import { type BigIntStats, closeSync, fstatSync, lstatSync, openSync } from 'node:fs';
import { constants, type FileHandle, lstat, open } from 'node:fs/promises';

/** What is noted about a file when its path is checked. A `BigIntStats` fits. */
export type ValidatedFileIdentity = Pick<BigIntStats, 'dev' | 'ino' | 'size' | 'mtimeNs'>;

/** Opens a file for reading, but not through a symbolic link at the last component. */
export async function openNoFollow(path: string): Promise<FileHandle> {
  const noFollow: number | undefined = constants.O_NOFOLLOW;
  // Opening a named pipe would wait for a writer for ever.
  if (noFollow) return await open(path, constants.O_RDONLY | noFollow | constants.O_NONBLOCK);

  const before = await lstat(path, { bigint: true });
  if (before.isSymbolicLink()) throw createLinkError(path);
  const file = await open(path, 'r');
  try {
    const opened = await file.stat({ bigint: true });
    if (!fileStatsMatchValidatedIdentity(opened, before)) throw createLinkError(path);
    return file;
  } catch (error) {
    await file.close();
    throw error;
  }
}

/** The same at once, for small files that are read again and again. */
export function openNoFollowSync(path: string): number {
  const noFollow: number | undefined = constants.O_NOFOLLOW;
  if (noFollow) return openSync(path, constants.O_RDONLY | noFollow | constants.O_NONBLOCK);

  const before = lstatSync(path, { bigint: true });
  if (before.isSymbolicLink()) throw createLinkError(path);
  const file = openSync(path, 'r');
  if (fileStatsMatchValidatedIdentity(fstatSync(file, { bigint: true }), before)) return file;
  closeSync(file);
  throw createLinkError(path);
}

/** Some file systems number no files and report 0 for each. */
export function hasVerifiableInode(inode: bigint | number): boolean {
  return BigInt(inode) !== 0n;
}

/** Whether this is the file or folder that was checked. */
export function statsMatchValidatedIdentity(
  stats: Pick<BigIntStats, 'dev' | 'ino'>,
  identity: Pick<ValidatedFileIdentity, 'dev' | 'ino'>,
): boolean {
  return stats.dev === identity.dev && stats.ino === identity.ino;
}

/** For regular files: where inodes say nothing, size and time of the last change have to agree. */
export function fileStatsMatchValidatedIdentity(
  stats: ValidatedFileIdentity,
  identity: ValidatedFileIdentity,
): boolean {
  if (!statsMatchValidatedIdentity(stats, identity)) return false;
  if (hasVerifiableInode(stats.ino)) return true;
  return stats.size === identity.size && stats.mtimeNs === identity.mtimeNs;
}

function createLinkError(path: string): Error {
  const message = `ELOOP: refusing to open the symbolic link '${path}'`;
  return Object.assign(new Error(message), { code: 'ELOOP', path });
}
