import { constants, type Stats } from 'node:fs';
import { lstat, mkdir, open, readdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';

/** Of the folder that all daemons of a user share. */
export const ACTIVE_LOG = 'daemon.log';
export const LOG_DIR_MODE = 0o700;
export const LOG_FILE_MODE = 0o600;
const ARCHIVE_DIR = 'archive';
const ARCHIVE_NAME = /^daemon\.(\d+)\.log$/;

/** Whether this process may still change the folder. Asked before each step. */
export type MutationCheck = () => boolean;

export async function ensureRealDirectory(path: string, mayMutate: MutationCheck): Promise<void> {
  if (await isRealDirectory(path)) return;
  if (!mayMutate()) throw new Error(`File mutation is no longer allowed for ${path}`);
  await mkdir(path, { recursive: true, mode: LOG_DIR_MODE });
  await isRealDirectory(path);
}

async function isRealDirectory(path: string): Promise<boolean> {
  const found = await lstatIfThere(path);
  if (found && !found.isDirectory()) throw new Error(`${path} is not a real directory`);
  return found !== undefined;
}

/**
 * Opened for each batch: so the log goes on when a user removes the folder, and never follows a link that
 * somebody has put into its place. Gives the size after that.
 */
export async function appendToLog(path: string, text: string): Promise<number> {
  const flags =
    constants.O_APPEND |
    constants.O_CREAT |
    constants.O_RDWR |
    (constants.O_NOFOLLOW ?? 0) |
    (constants.O_NONBLOCK ?? 0);
  const file = await open(path, flags, LOG_FILE_MODE);
  try {
    const found = await file.stat();
    if (!found.isFile()) throw new Error(`${path} is not a regular file`);
    // A daemon that was killed may have left half a record.
    const last = Buffer.alloc(1, '\n');
    if (found.size > 0) await file.read(last, 0, 1, found.size - 1);
    const content = Buffer.from(last.toString() === '\n' ? text : `\n${text}`);
    await file.appendFile(content);
    return found.size + content.length;
  } finally {
    await file.close();
  }
}

export async function readLogSize(path: string): Promise<number> {
  const found = await lstatIfThere(path);
  if (found && !found.isFile()) throw new Error(`${path} is not a regular file`);
  return found?.size ?? 0;
}

/** The active file becomes the newest archive, and the oldest ones go. */
export async function rotateLog(
  folder: string,
  maxArchives: number,
  mayMutate: MutationCheck,
): Promise<void> {
  const archiveDir = join(folder, ARCHIVE_DIR);
  await ensureRealDirectory(archiveDir, mayMutate);
  const archives = await listArchives(archiveDir);
  const next = (archives.at(-1)?.generation ?? 0) + 1;
  if (!mayMutate()) return;
  await rename(join(folder, ACTIVE_LOG), join(archiveDir, `daemon.${next}.log`));
  for (const { name } of archives.slice(0, Math.max(0, archives.length + 1 - maxArchives))) {
    if (mayMutate()) await rm(join(archiveDir, name), { force: true });
  }
}

/** Oldest first. */
async function listArchives(
  archiveDir: string,
): Promise<Array<{ name: string; generation: number }>> {
  const entries = await readdir(archiveDir, { withFileTypes: true });
  return entries
    .filter(entry => entry.isFile())
    .flatMap(({ name }) => {
      const generation = ARCHIVE_NAME.exec(name)?.[1];
      return generation === undefined ? [] : [{ name, generation: Number(generation) }];
    })
    .sort((a, b) => a.generation - b.generation || (a.name < b.name ? -1 : 1));
}

export async function lstatIfThere(path: string): Promise<Stats | undefined> {
  try {
    return await lstat(path);
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return undefined;
    throw error;
  }
}
