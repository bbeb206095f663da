import { chmodSync, lstatSync, mkdirSync } from 'node:fs';

/**
 * Makes a folder that other users of the machine can't read, or takes it when it is there. Fails when it is
 * something else, or belongs to another user.
 */
export function ensurePrivateFolder(path: string): void {
  mkdirSync(path, { recursive: true, mode: 0o700 });
  const found = lstatSync(path);
  const isOwn = process.getuid === undefined || found.uid === process.getuid();
  if (!found.isDirectory() || !isOwn) throw new Error('not a safe directory');
  if ((found.mode & 0o077) !== 0) chmodSync(path, 0o700);
}
