/**
 * Between the check of a path and its use, a folder on the way may become a link to another place. So
 * the folder itself is opened and looked at once more, and its files are reached through that. Where the
 * system has no paths for open folders, the look alone has to do.
 */
import { type BigIntStats, constants, existsSync } from 'node:fs';
import { type FileHandle, lstat, mkdir, open, readlink, realpath } from 'node:fs/promises';
import { dirname, join, sep } from 'node:path';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import {
  openNoFollow,
  statsMatchValidatedIdentity,
} from '@tarn-code/core/utils/files/fileIdentity';
import { isSubpath } from '@tarn-code/core/utils/paths/paths';
import { FsError } from './fsError.ts';
import { findExistingAncestor } from './pathPolicy.ts';

/** Runs `work` with a path that leads to the folder, whatever becomes of the names above it. */
export async function inFolder<Result>(
  root: string,
  folder: string,
  work: (path: string) => Promise<Result>,
  { isMade = false }: { isMade?: boolean } = {},
): Promise<Result> {
  if (!HAS_OPEN_FILE_PATHS) {
    if (isMade) await mkdir(folder, { recursive: true });
    await assertUnmoved(folder);
    return await work(folder);
  }
  const handle = await (isMade ? makeFolder(root, folder) : openFolder(root, folder));
  try {
    return await work(getOpenPath(handle));
  } finally {
    await handle.close();
  }
}

export interface OpenedFile {
  handle: FileHandle;
  status: BigIntStats;
}

/** For reading. The file may be anything but a link. */
export async function openWithin(root: string, path: string): Promise<OpenedFile> {
  const handle = await openNoFollow(path);
  try {
    if (HAS_OPEN_FILE_PATHS) {
      const [status] = await Promise.all([
        handle.stat({ bigint: true }),
        assertWithin(root, handle, path),
      ]);
      return { handle, status };
    }
    await assertUnmoved(dirname(path));
    const [status, named] = await Promise.all([
      handle.stat({ bigint: true }),
      lstat(path, { bigint: true }),
    ]);
    if (!statsMatchValidatedIdentity(status, named)) throw createSwapError(path);
    return { handle, status };
  } catch (error) {
    await handle.close();
    throw error;
  }
}

async function openFolder(root: string, folder: string): Promise<FileHandle> {
  const handle = await open(folder, FOLDER_FLAGS);
  try {
    await assertWithin(root, handle, folder);
    return handle;
  } catch (error) {
    await handle.close();
    throw error;
  }
}

/** Name by name, each within the one that was opened before. */
async function makeFolder(root: string, folder: string): Promise<FileHandle> {
  const { ancestor, tail } = await findExistingAncestor(folder);
  let handle = await openFolder(root, ancestor);
  for (const name of tail.split(sep).filter(Boolean)) {
    const parent = handle;
    try {
      const path = join(getOpenPath(parent), name);
      await mkdir(path).catch(error => {
        if (!hasErrorCode(error, 'EEXIST')) throw error;
      });
      handle = await open(path, FOLDER_FLAGS);
    } finally {
      await parent.close();
    }
  }
  return handle;
}

async function assertWithin(root: string, handle: FileHandle, path: string): Promise<void> {
  if (!isSubpath(root, await readlink(getOpenPath(handle)))) throw createSwapError(path);
}

async function assertUnmoved(folder: string): Promise<void> {
  if ((await realpath(folder)) !== folder) throw createSwapError(folder);
}

function createSwapError(path: string): FsError {
  return new FsError('symlink_escape', `path leads to another place than before: ${path}`, {
    hint: 're-resolve the path before retrying',
  });
}

function getOpenPath({ fd }: FileHandle): string {
  return `${OPEN_FILES}/${fd}`;
}

const OPEN_FILES = '/proc/self/fd';
const HAS_OPEN_FILE_PATHS = process.platform !== 'win32' && existsSync(OPEN_FILES);
const { O_RDONLY, O_DIRECTORY = 0, O_NOFOLLOW = 0 }: typeof constants = constants;
const FOLDER_FLAGS = O_RDONLY | O_DIRECTORY | O_NOFOLLOW;
