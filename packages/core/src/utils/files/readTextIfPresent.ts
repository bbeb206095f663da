import { readFileSync } from 'node:fs';
import { hasErrorCode } from '../errors/errors.ts';

/** Fails when a file is there but can't be read. Below something that is no folder, nothing is there. */
export function readTextIfPresent(path: string): string | undefined {
  try {
    return readFileSync(path, 'utf8');
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT', 'ENOTDIR')) return undefined;
    throw error;
  }
}
