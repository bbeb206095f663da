/**
 * Files that the agent shows in a chat. They come from one folder only: a chat is no way to the rest of the
 * disk.
 */
import { constants, lstatSync, realpathSync } from 'node:fs';
import { open, realpath } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, isAbsolute, join, relative, resolve } from 'node:path';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { ensurePrivateFolder } from './temporaryFolders.ts';

export interface OutboundFile {
  data: Buffer;
  fileName: string;
}

/** Where the agent puts what it wants to show. On a shared machine another user may have taken the name. */
export function getOutboundFolder(): string {
  const folder = join(tmpdir(), 'channel-files');
  const userId = process.getuid?.();
  const owner = lstatSync(folder, { throwIfNoEntry: false })?.uid;
  const isTaken = owner !== undefined && userId !== undefined && owner !== userId;
  return isTaken ? `${folder}-${userId}` : folder;
}

/** What the agent has to know to show a picture. */
export function describeOutboundPictures(): string {
  return `To show a picture, save it in ${getOutboundFolder()} and write [IMAGE: /its/whole/path] on a line of its own.`;
}

/** Fails with a sentence for each reason not to send the file. */
export async function readOutboundMedia(path: string, cwd: string): Promise<OutboundFile> {
  const file = await realpath(resolve(cwd, path));
  const folder = ensureDirectoryRealpath(getOutboundFolder());
  if (!isInsideAllowedDir(file, folder)) {
    throw new Error('Media path outside allowed outbound directory');
  }
  // The file may have become a link since, and a pipe would keep us waiting.
  const flags = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);
  const handle = await open(file, flags);
  try {
    const found = await handle.stat();
    if (!found.isFile()) throw new Error(`Not a regular file: ${basename(path)}`);
    if (found.size > MAX_MEDIA_BYTES) throw new Error(`Media file too large: ${found.size} bytes`);
    return { data: await handle.readFile(), fileName: basename(file) };
  } finally {
    await handle.close();
  }
}

/** Both are real paths. */
export function isInsideAllowedDir(file: string, folder: string): boolean {
  const way = relative(folder, file);
  return way.split(/[/\\]/)[0] !== '..' && !isAbsolute(way);
}

export function ensureDirectoryRealpath(path: string): string {
  try {
    ensurePrivateFolder(path);
    return realpathSync(path);
  } catch (error) {
    throw new Error(`Cannot prepare outbound media directory ${path}: ${getErrorMessage(error)}`);
  }
}

export const MAX_MEDIA_BYTES = 20 * 1024 * 1024;
