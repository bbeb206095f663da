import { resolve, sep } from 'node:path';

/** Compares names alone: links are not followed, and case counts. */
export function isWithinRoot(path: string, root: string): boolean {
  const target = resolve(path);
  const folder = resolve(root);
  return target === folder || target.startsWith(folder.endsWith(sep) ? folder : folder + sep);
}
