// A file that was made, moved or deleted is safe from a power cut only when its folder was flushed.
// The folder is held open meanwhile, so that another one can't take its place unnoticed.
import { type BigIntStats, constants } from 'node:fs';
import { type FileHandle, lstat, open } from 'node:fs/promises';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { hasVerifiableInode } from '../../utils/files/fileIdentity.ts';

export interface DurableDirectory {
  directory: string;
  handle: FileHandle;
  dev: bigint;
  ino: bigint;
  inodeVerifiable: boolean;
  /** What is said when another folder has taken its place. */
  changedMessage: string;
}

export async function openDurableDirectory(
  directory: string,
  changedMessage: string = PARENT_CHANGED_MESSAGE,
): Promise<DurableDirectory> {
  const handle = await openFolder(directory);
  try {
    const { dev, ino } = await handle.stat({ bigint: true });
    const inodeVerifiable = hasVerifiableInode(ino);
    const durable = { directory, handle, dev, ino, inodeVerifiable, changedMessage };
    await assertDurableDirectoryHandle(durable);
    return durable;
  } catch (error) {
    await handle.close().catch(() => {});
    throw error;
  }
}

export async function openDurableDirectoryIfPresent(
  directory: string,
  changedMessage?: string,
): Promise<DurableDirectory | undefined> {
  try {
    return await openDurableDirectory(directory, changedMessage);
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return undefined;
    throw error;
  }
}

export async function assertDurableDirectoryHandle(durable: DurableDirectory): Promise<void> {
  const found = await Promise.all([
    durable.handle.stat({ bigint: true }),
    lstat(durable.directory, { bigint: true }),
  ]);
  if (!found.every(status => isSameDirectory(durable, status))) {
    throw new Error(durable.changedMessage);
  }
}

export const PARENT_CHANGED_MESSAGE = 'Session transcript parent directory changed.';

/** Has the names in the folder on the disk. */
export async function syncDurableDirectory(durable: DurableDirectory): Promise<void> {
  await assertDurableDirectoryHandle(durable);
  try {
    await durable.handle.sync();
  } catch (error) {
    if (!isRefusedByWindows(error)) throw error;
  }
  await assertDurableDirectoryHandle(durable);
}

/** Runs with the folders held open, flushes them if all went well, and lets go of them. */
export async function withDurableDirectories<Result>(
  folders: readonly string[],
  work: () => Promise<Result>,
  changedMessage?: string,
): Promise<Result> {
  const opened: DurableDirectory[] = [];
  try {
    for (const folder of folders) {
      const durable = await openDurableDirectoryIfPresent(folder, changedMessage);
      if (durable) opened.push(durable);
    }
    for (const durable of opened) await assertDurableDirectoryHandle(durable);
    const result = await work();
    for (const durable of opened) await syncDurableDirectory(durable);
    return result;
  } finally {
    await Promise.all(opened.map(({ handle }) => handle.close().catch(() => {})));
  }
}

/** Which folder a transcript lies in, whatever its path. */
export type TranscriptParentIdentity = Pick<DurableDirectory, 'dev' | 'ino' | 'inodeVerifiable'>;

export function transcriptParentIdentity(durable: DurableDirectory): TranscriptParentIdentity {
  const { dev, ino, inodeVerifiable } = durable;
  return { dev, ino, inodeVerifiable };
}

export function sameTranscriptParentIdentity(
  one: TranscriptParentIdentity,
  other: TranscriptParentIdentity,
): boolean {
  return (
    one.dev === other.dev &&
    one.inodeVerifiable === other.inodeVerifiable &&
    (!one.inodeVerifiable || one.ino === other.ino)
  );
}

function isSameDirectory(durable: DurableDirectory, status: BigIntStats): boolean {
  const { dev, ino } = status;
  const found = { dev, ino, inodeVerifiable: hasVerifiableInode(ino) };
  return status.isDirectory() && sameTranscriptParentIdentity(durable, found);
}

function openFolder(directory: string): Promise<FileHandle> {
  const noFollow: number | undefined = constants.O_NOFOLLOW;
  const flags = process.platform === 'win32' ? 0 : (noFollow ?? 0);
  return open(directory, constants.O_RDONLY | flags);
}

function isRefusedByWindows(error: unknown): boolean {
  const isRefusal = hasErrorCode(error, 'EACCES', 'EINVAL', 'EPERM');
  return process.platform === 'win32' && isRefusal;
}
