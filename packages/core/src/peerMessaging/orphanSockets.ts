/** Sessions that were killed leave their sockets behind. */
import { lstat, readdir, rmdir, unlink } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { createDebugLogger } from '../log/debugLogger.ts';
import { isPidAlive } from '../utils/process/processIdentity.ts';
import { probePeerSocketVerdict } from './sendPeerFrame.ts';
import { listSharedSocketFolders, readSocketPid, SOCKET_DIR_NAME } from './socketPaths.ts';

/** Removes those of sessions that are gone, and gives their number. */
export async function sweepOrphanSockets(folder: string, ownPath: string): Promise<number> {
  const names = await readdir(folder).catch(() => []);
  let count = 0;
  for (let start = 0; start < names.length; start += SWEEP_BATCH_SIZE) {
    const batch = names.slice(start, start + SWEEP_BATCH_SIZE);
    const removed = await Promise.all(batch.map(name => removeOrphan(join(folder, name), ownPath)));
    count += removed.filter(Boolean).length;
  }
  if (count > 0) logger.debug(`swept ${count} orphaned peer socket(s) from ${folder}`);
  return count;
}

const SWEEP_BATCH_SIZE = 16;

async function removeOrphan(path: string, ownPath: string): Promise<boolean> {
  const pid = readSocketPid(path.slice(path.lastIndexOf('/') + 1));
  if (pid === undefined || path === ownPath || isPidAlive(pid)) return false;
  // A process in another container has no id here, but it answers.
  if ((await probePeerSocketVerdict(path)) !== 'dead' || isPidAlive(pid)) return false;
  return unlink(path).then(
    () => true,
    () => false,
  );
}

/**
 * Looks in the folder of each of these places, and in all that sessions have made for themselves in a
 * shared one: their names are random, so nobody would come across them again.
 */
export async function sweepAround(places: readonly string[], ownPath: string): Promise<void> {
  for (const folder of new Set(places.map(path => dirname(path)))) {
    await sweepOrphanSockets(folder, ownPath);
  }
  for (const shared of listSharedSocketFolders()) {
    const names = await readdir(shared).catch(() => []);
    for (const name of names.filter(each => each.startsWith(`${SOCKET_DIR_NAME}-`))) {
      const folder = join(shared, name);
      const stats = await lstat(folder).catch(() => undefined);
      if (!stats?.isDirectory() || stats.uid !== process.getuid?.()) continue;
      const count = await sweepOrphanSockets(folder, ownPath);
      // A session that starts has made its folder, and is about to put its socket into it.
      const isNew = Date.now() - stats.mtimeMs < NEW_FOLDER_MS;
      if (folder !== dirname(ownPath) && (count > 0 || !isNew)) await rmdir(folder).catch(() => {});
    }
  }
}

const NEW_FOLDER_MS = 60_000;

const logger = createDebugLogger('PEER_MESSAGING');
