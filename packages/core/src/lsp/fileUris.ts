import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { foldCase } from '../utils/paths/paths.ts';

/** Nothing for what is no file of this machine. */
export function toFilePath(uri: string): string | undefined {
  if (!/^file:\/\//i.test(uri)) return undefined;
  try {
    return path.normalize(fileURLToPath(uri));
  } catch {
    return undefined;
  }
}

/** The same for all ways to write the address of one file, such as `%40` and `@`. */
export function toPathKey(uri: string): string {
  const file = toFilePath(uri);
  return file === undefined ? uri : foldCase(file);
}
