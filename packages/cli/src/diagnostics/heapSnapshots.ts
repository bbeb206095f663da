/** Pictures of the heap for developers. Each holds everything that this process knows. */
import { chmodSync } from 'node:fs';
import { readdir, rm, stat } from 'node:fs/promises';
import { tmpdir, userInfo } from 'node:os';
import { join, resolve } from 'node:path';
import { getHeapStatistics, writeHeapSnapshot } from 'node:v8';
import { openPrivateFolder } from '@tarn-code/core/utils/files/privateFolder';
import { t } from '../i18n/translate.ts';

export const MAX_HEAP_SNAPSHOTS = 3;
export const HEAP_SNAPSHOT_INTERVAL_MS = 60_000;

/** Gives the path. The process stands still until it is written. */
export async function takeHeapSnapshot(
  folder = getHeapSnapshotFolder(),
  now = Date.now(),
  write: (path: string) => string = writeHeapSnapshot,
): Promise<string> {
  const { used_heap_size: used, heap_size_limit: limit } = getHeapStatistics();
  // The writer needs as much memory again.
  if (used > limit / 2) {
    throw new Error(
      t('The heap is too large for a snapshot: writing it needs as much memory again.'),
    );
  }
  enforceHeapSnapshotRateLimit(folder, now, HEAP_SNAPSHOT_INTERVAL_MS);
  const target = openPrivateFolder(folder);
  const time = new Date(now).toISOString().replace(/[:.]/g, '-');
  const umask = process.umask(0o077);
  const start = performance.now();
  try {
    const path = write(join(target, `${PREFIX}${time}${SUFFIX}`));
    chmodSync(path, 0o600);
    // Writing can take a minute itself.
    lastWrites.set(resolve(folder), now + performance.now() - start);
    await cleanupOldHeapSnapshots(target, MAX_HEAP_SNAPSHOTS);
    return path;
  } finally {
    process.umask(umask);
  }
}

const PREFIX = 'tarn-code-heap-';
const SUFFIX = '.heapsnapshot';

/** Each user has one: the temporary folder belongs to all of them. */
export function getHeapSnapshotFolder(): string {
  const user = typeof process.getuid === 'function' ? process.getuid() : userInfo().username;
  return join(tmpdir(), `tarn-code-${user}-heap-snapshots`);
}

/** Keeps the newest. Below 1 all of them stay. */
export async function cleanupOldHeapSnapshots(folder: string, maxCount: number): Promise<void> {
  if (maxCount < 1) return;
  const names = (await readdir(folder)).filter(
    name => name.startsWith(PREFIX) && name.endsWith(SUFFIX),
  );
  const files = await Promise.all(
    names.map(async name => {
      const path = join(folder, name);
      const time = await stat(path).then(
        ({ mtimeMs }) => mtimeMs,
        () => 0,
      );
      return { path, time };
    }),
  );
  // Within the same moment the names, which hold the time, tell which one is newer.
  files.sort((a, b) => b.time - a.time || (a.path < b.path ? 1 : -1));
  const old = files.slice(maxCount);
  await Promise.all(old.map(({ path }) => rm(path, { force: true }).catch(() => {})));
}

export function enforceHeapSnapshotRateLimit(
  folder: string,
  now: number,
  minIntervalMs: number,
): void {
  const last = lastWrites.get(resolve(folder));
  if (minIntervalMs <= 0 || last === undefined || now - last >= minIntervalMs) return;
  const seconds = Math.ceil((minIntervalMs - (now - last)) / 1000);
  throw new Error(
    t(
      'Heap snapshot rate limit: wait {{seconds}}s before writing another snapshot in this directory.',
      { seconds: String(seconds) },
    ),
  );
}

const lastWrites = new Map<string, number>();
