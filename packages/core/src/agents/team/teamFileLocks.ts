/** Guards the files of a team: from this process, and from others that use the same ones. */
import { dirname } from 'node:path';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { withFileLock } from '../../utils/files/fileLock.ts';

/**
 * Runs the action while no other one runs for the same path. The first wait is for this process
 * alone: its own writers come in the order in which they asked.
 */
export async function withTeamFileLock<Result>(
  path: string,
  action: () => Promise<Result>,
): Promise<Result> {
  const run = (queues.get(path) ?? Promise.resolve()).then(() => withFileLock(path, action));
  const settled = run.then(
    () => {},
    () => {},
  );
  queues.set(path, settled);
  try {
    return await run;
  } finally {
    if (queues.get(path) === settled) queues.delete(path);
  }
}

/** For a file that may vanish with its folder at any moment. */
export async function withTaskFileLock<Result>(
  path: string,
  action: () => Promise<Result>,
  onMissing: () => Result,
): Promise<Result> {
  let isHeld = false;
  try {
    return await withTeamFileLock(path, () => {
      isHeld = true;
      return action();
    });
  } catch (error) {
    if (!isHeld && hasErrorCode(error, 'ENOENT')) return onMissing();
    throw error;
  }
}

/** Until this process works with no file of this folder any more. */
export async function waitForFolder(folder: string): Promise<void> {
  const isInside = (path: string) => dirname(path) === folder;
  for (;;) {
    const open = [...queues].filter(([path]) => isInside(path)).map(([, queue]) => queue);
    if (open.length === 0) return;
    await Promise.all(open);
  }
}

/** The last one that waits for each path. */
const queues = new Map<string, Promise<void>>();
