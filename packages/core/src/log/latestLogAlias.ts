import { copyFile, readlink, symlink, unlink } from 'node:fs/promises';
import { basename, dirname, join, relative } from 'node:path';

const ALIAS_NAME = 'latest';

// Some file systems have no links, and trying again at every line would not change that.
const MAX_FAILURES_IN_A_ROW = 3;

let lastTarget: string | undefined;
let generation = 0;
let failuresInARow = 0;
let updates: Promise<void> = Promise.resolve();

/**
 * Lets the fixed name in the debug folder point at the log of the session that writes now, so that
 * a user finds it without knowing the session id. Only a change of session costs anything.
 */
export function updateLatestDebugLogAlias(
  sessionId: string,
  target: string,
  ensureFolder: () => Promise<void>,
): void {
  // An id that could not name its file as it is gets a log, but never the alias.
  if (target === lastTarget || basename(target) !== `${sessionId}.log`) return;
  lastTarget = target;
  generation += 1;
  const ownGeneration = generation;
  const folderReady = ensureFolder();
  updates = updates.then(async () => {
    await folderReady;
    if (await replaceAlias(target)) {
      failuresInARow = 0;
      return;
    }
    failuresInARow += 1;
    const mayRetry = failuresInARow < MAX_FAILURES_IN_A_ROW && generation === ownGeneration;
    if (mayRetry) lastTarget = undefined;
  });
}

async function replaceAlias(target: string): Promise<boolean> {
  const alias = join(dirname(target), ALIAS_NAME);
  await updateSymlink(alias, target, { fallbackCopy: false });
  try {
    return (await readlink(alias)) === basename(target);
  } catch {
    return false;
  }
}

/** Replaces a link and never fails. Where links can't be made, the target is copied instead. */
export async function updateSymlink(
  link: string,
  target: string,
  { fallbackCopy = true }: { fallbackCopy?: boolean } = {},
): Promise<void> {
  await unlink(link).catch(() => {});
  try {
    await symlink(relative(dirname(link), target), link);
  } catch {
    if (fallbackCopy) await copyFile(target, link).catch(() => {});
  }
}
