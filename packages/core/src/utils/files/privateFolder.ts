import { lstatSync, mkdirSync, mkdtempSync } from 'node:fs';
import path from 'node:path';
import { hasErrorCode } from '../errors/errors.ts';

/** The temporary folder belongs to everybody: somebody else may have prepared a folder, or a link. */
export function openPrivateFolder(folder: string): string {
  mkdirSync(path.dirname(folder), { recursive: true });
  try {
    mkdirSync(folder, { mode: 0o700 });
    return folder;
  } catch (error) {
    if (!hasErrorCode(error, 'EEXIST')) throw error;
  }
  const found = lstatSync(folder);
  const isMine = !process.getuid || found.uid === process.getuid();
  const isPrivate = process.platform === 'win32' || (found.mode & 0o077) === 0;
  return found.isDirectory() && isMine && isPrivate ? folder : mkdtempSync(`${folder}-`);
}
