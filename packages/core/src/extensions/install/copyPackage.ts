import type { Dirent } from 'node:fs';
import { copyFile, mkdir, readdir, realpath, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { isWithinRoot } from '../../utils/paths/pathContainment.ts';

/**
 * Copies files and folders. A link inside of the package becomes a copy of its target, and one that
 * leads out of it is left out: the files of the user are none of the package's.
 */
export async function copyDirectory(
  source: string,
  destination: string,
  signal?: AbortSignal,
): Promise<void> {
  const root = await realpath(source);
  await mkdir(destination, { recursive: true });
  await copyFolder(root, destination, {
    root,
    destination: await realpath(destination),
    signal,
    open: new Set<string>(),
    linkedEntries: 0,
    linkedBytes: 0,
  });
}

interface Copying {
  root: string;
  /** May lie inside of the package itself, which must not swallow its own copy. */
  destination: string;
  signal: AbortSignal | undefined;
  /** The real paths of the folders that are being copied: a link to one of them would never end. */
  open: Set<string>;
  /** What links have brought. A few of them that lead to each other can stand for any number of files. */
  linkedEntries: number;
  linkedBytes: number;
}

const MAX_LINKED_ENTRIES = 50_000;
const MAX_LINKED_BYTES = 512 * 1024 * 1024;

async function copyFolder(
  source: string,
  destination: string,
  copying: Copying,
  isLinked = false,
): Promise<void> {
  const real = await realpath(source);
  if (copying.open.has(real) || real === copying.destination) return;
  copying.open.add(real);
  await mkdir(destination, { recursive: true });
  for (const entry of await readdir(source, { withFileTypes: true })) {
    copying.signal?.throwIfAborted();
    // The history of a repository is no part of what it holds.
    if (source === copying.root && entry.name === '.git') continue;
    await copyEntry(entry, join(source, entry.name), join(destination, entry.name), {
      copying,
      isLinked,
    });
  }
  copying.open.delete(real);
}

async function copyEntry(
  entry: Dirent,
  from: string,
  to: string,
  { copying, isLinked }: { copying: Copying; isLinked: boolean },
): Promise<void> {
  if (isLinked) await countLinked(from, copying);
  if (entry.isDirectory()) return copyFolder(from, to, copying, isLinked);
  if (entry.isFile()) return copyFile(from, to);
  if (!entry.isSymbolicLink()) return;
  const target = await realpath(from).catch(() => undefined);
  if (target === undefined) return;
  if (!isWithinRoot(target, copying.root)) {
    log.warn(`Skipping symlink that escapes the package: ${from} -> ${target}`);
    return;
  }
  await countLinked(target, copying);
  const status = await stat(target);
  if (status.isDirectory()) await copyFolder(target, to, copying, true);
  else if (status.isFile()) await copyFile(target, to);
}

async function countLinked(path: string, copying: Copying): Promise<void> {
  copying.linkedEntries++;
  copying.linkedBytes += (await stat(path).catch(() => undefined))?.size ?? 0;
  if (copying.linkedEntries <= MAX_LINKED_ENTRIES && copying.linkedBytes <= MAX_LINKED_BYTES)
    return;
  throw new Error('The links in the package stand for too many files.');
}

const log = createDebugLogger('EXTENSIONS');
