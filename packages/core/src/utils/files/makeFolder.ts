import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { hasErrorCode } from '../errors/errors.ts';
import { readFileStatus } from './fileStatus.ts';

/**
 * Makes a folder with those that it lies in, for paths that the user or the model has chosen. Where the system makes
 * none, as below `/proc`, the `recursive` of Node.js would try for ever, and nothing could stop it.
 */
export async function makeFolder(path: string): Promise<void> {
  try {
    await mkdir(path);
  } catch (error) {
    if (hasErrorCode(error, 'EEXIST') && readFileStatus(path)?.isDirectory()) return;
    const parent = dirname(path);
    if (!hasErrorCode(error, 'ENOENT') || readFileStatus(parent)) throw error;
    await makeFolder(parent);
    await makeFolder(path);
  }
}
