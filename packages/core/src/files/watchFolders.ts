import { existsSync, type FSWatcher, watch } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { createDebugLogger } from '../log/debugLogger.ts';

/**
 * Tells when something comes, goes or changes in one of these folders, which need not exist yet, or in
 * those inside of them that `listInner` names. Where there is a new folder the caller has to watch anew.
 * Gives a function that ends it.
 */
export async function watchFolders(
  subject: 'skills' | 'commands',
  roots: readonly string[],
  listInner: (root: string) => Promise<readonly string[]>,
  onChange: () => void,
): Promise<() => void> {
  const found = await Promise.all(roots.map(root => findWatchedFolders(root, listInner)));
  const watchers = found.flat().flatMap(folder => watchFolder(folder, onChange) ?? []);
  return () => {
    for (const watcher of watchers) closeWatcher(watcher, subject);
  };
}

interface WatchedFolder {
  path: string;
  /** The one entry that matters. A project may write into its own folder all the time. */
  entry?: string;
}

async function findWatchedFolders(
  root: string,
  listInner: (root: string) => Promise<readonly string[]>,
): Promise<WatchedFolder[]> {
  if (!existsSync(root)) return [findNearestFolder(root)];
  const names = await listInner(root).catch(() => []);
  return [{ path: root }, ...names.map(name => ({ path: join(root, name) }))];
}

function findNearestFolder(missing: string): WatchedFolder {
  let path = missing;
  while (!existsSync(dirname(path)) && dirname(path) !== path) path = dirname(path);
  return { path: dirname(path), entry: basename(path) };
}

function watchFolder({ path, entry }: WatchedFolder, onChange: () => void): FSWatcher | undefined {
  try {
    // Must not keep the process alive.
    const watcher = watch(path, { persistent: false }, (_event, name) => {
      if (!entry || !name || name === entry) onChange();
    });
    return watcher.on('error', error => log.warn(`Changes in ${path} go unnoticed:`, error));
  } catch (error) {
    log.warn(`Changes in ${path} go unnoticed:`, error);
    return undefined;
  }
}

function closeWatcher(watcher: FSWatcher, subject: string): void {
  try {
    watcher.close();
  } catch (error) {
    log.warn(`Failed to close ${subject} watcher:`, error);
  }
}

const log = createDebugLogger('WATCHERS');
