import { readFileSync } from 'node:fs';
import { hasErrorCode } from '../errors/errors.ts';

/** Fails when a file is there but can't be read. */
export function readTextIfPresent(path: string): string | undefined {
  try {
    return readFileSync(path, 'utf8');
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return undefined;
    throw error;
  }
}
