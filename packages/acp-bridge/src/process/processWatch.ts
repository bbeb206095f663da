import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { queryProcessTable } from './processTable.ts';
import type { TrackedChild } from './trackedChild.ts';

/**
 * Learns now and then what the children have started: a process that has lost its parent can't be found
 * any more. One look at the table serves all children.
 */
export function watchProcesses(child: TrackedChild): () => void {
  watched.add(child);
  if (watched.size === 1) timer = setInterval(lookAtProcesses, LOOK_EVERY_MS).unref();
  return () => {
    if (watched.delete(child) && watched.size === 0) clearInterval(timer);
  };
}

export async function lookAtProcesses(): Promise<void> {
  try {
    const table = await queryProcessTable();
    for (const child of watched) child.readTable(table);
  } catch (error) {
    const problem = `process-tree snapshot failed: ${getErrorMessage(error)}`;
    for (const child of watched) child.addProofError(problem);
  }
}

const watched = new Set<TrackedChild>();
let timer: NodeJS.Timeout | undefined;
const LOOK_EVERY_MS = 10_000;
