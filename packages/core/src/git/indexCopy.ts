import { constants } from 'node:fs';
import { copyFile, stat, utimes } from 'node:fs/promises';

/**
 * Copies the index of a repository. Git looks into a file only if it is as new as its index, or newer. So
 * the copy keeps the time: else an edit from the second of the last commit, which is as long as the text
 * before, would be seen by nobody.
 */
export async function copyIndex(source: string, target: string): Promise<void> {
  const { mtimeMs } = await stat(source);
  await copyFile(source, target, constants.COPYFILE_EXCL);
  const seconds = Math.floor(mtimeMs / 1_000);
  await utimes(target, seconds, seconds);
}
