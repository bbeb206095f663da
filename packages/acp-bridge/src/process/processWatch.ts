/** Looks after all children of this process together, until nothing of them is left. */
import { registerCleanup, registerSyncCleanup } from '@tarn-code/core/runtime/exitCleanup';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { queryProcessTable, queryProcessTableSync } from './processTable.ts';
import type { TrackedChild } from './trackedChild.ts';

/**
 * Learns now and then what the child has started: a process that has lost its parent can't be found any
 * more. `end` asks the child to leave, for the case that this process ends before it.
 */
export function watchProcesses(child: TrackedChild, end: () => Promise<void>): void {
  watched.set(child, end);
  if (watched.size === 1) stopWatching = startWatching();
  void child.released.then(() => {
    if (watched.delete(child) && watched.size === 0) stopWatching();
  });
}

/** One look serves all children. */
export async function lookAtProcesses(): Promise<void> {
  // Windows ends trees by itself.
  if (process.platform === 'win32') return;
  try {
    const table = await queryProcessTable();
    for (const child of watched.keys()) child.readTable(table);
  } catch (error) {
    const problem = `process-tree snapshot failed: ${getErrorMessage(error)}`;
    for (const child of watched.keys()) child.addProofError(problem);
  }
}

function startWatching(): () => void {
  const timer = setInterval(lookAtProcesses, LOOK_EVERY_MS).unref();
  // The newest routine comes first: children are asked before they are forced.
  const routines = [
    registerSyncCleanup(killAllSync),
    registerCleanup(() => Promise.allSettled(Array.from(watched.values(), end => end()))),
  ];
  return () => {
    clearInterval(timer);
    for (const unregister of routines) unregister();
  };
}

function killAllSync(): void {
  const table = process.platform === 'win32' ? null : readTable();
  for (const child of watched.keys()) child.killSync(table);
}

function readTable() {
  try {
    return queryProcessTableSync();
  } catch {
    // What is known already has to do.
    return null;
  }
}

const watched = new Map<TrackedChild, () => Promise<void>>();
let stopWatching = () => {};
const LOOK_EVERY_MS = 10_000;
