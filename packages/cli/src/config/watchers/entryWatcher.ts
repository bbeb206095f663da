import { type FSWatcher, watch } from 'node:fs';
import { basename, dirname } from 'node:path';

export interface EntryWatcher {
  close(): void;
}

export interface EntryWatcherOptions {
  /** `isFolder`: it was the folder around them, which is not the one being watched any more. */
  onChange(event: { isFolder: boolean }): void;
  onError(error: Error): void;
}

/**
 * Tells when one of these entries comes, goes or changes. Nothing else in their folders is looked at:
 * a project may hold thousands of files, and among them a log that grows all the time. Fails when a
 * folder can't be watched.
 */
export function watchEntries(
  paths: readonly string[],
  { onChange, onError }: EntryWatcherOptions,
): EntryWatcher {
  const watchers: FSWatcher[] = [];
  const close = () => {
    for (const watcher of watchers) watcher.close();
  };
  try {
    for (const folder of new Set(paths.map(path => dirname(path)))) {
      const names = new Set(paths.filter(path => dirname(path) === folder).map(it => basename(it)));
      // Must not keep the process alive.
      const watcher = watch(folder, { persistent: false }, (event, name) => {
        // The system names the folder itself when that goes, and may not know the name at all.
        const isFolder = event === 'rename' && name === basename(folder);
        if (isFolder || !name || names.has(name)) onChange({ isFolder });
      });
      watchers.push(watcher.on('error', onError));
    }
  } catch (error) {
    close();
    throw error;
  }
  return { close };
}
