/**
 * A model that has seen lines of a file in a search, or in the output of a command, can change them
 * without reading the file first. A file that others have changed since it was read stays so: a few lines don't
 * tell what has happened to the rest.
 */
import { stat } from 'node:fs/promises';
import type { FileReadCache } from './fileReadCache.ts';

export interface ReadingSession {
  getFileReadCacheDisabled(): boolean;
  getFileReadCache(): FileReadCache;
}

export async function noteGlimpsedFiles(
  session: ReadingSession,
  files: readonly string[],
): Promise<void> {
  if (session.getFileReadCacheDisabled()) return;
  const cache = session.getFileReadCache();
  await Promise.all(
    files.map(async file => {
      const status = await stat(file, { bigint: true }).catch(() => undefined);
      if (!status?.isFile() || cache.check(status).state !== 'unknown') return;
      cache.recordRead(file, status, { full: false, cacheable: false });
    }),
  );
}
