/**
 * Keeps two changes of one run apart that take several steps, such as a resume and a deletion. The
 * sessions of one process that share a folder of runs see each other's claims.
 */
import type { Storage } from '../config/storage/storage.ts';
import { heldClaimsContext } from '../runtime/asyncContexts.ts';

export interface ClaimHost {
  getStorage(): Pick<Storage, 'getWorkflowRunsDir'>;
}

type Claimed<Value> = { acquired: true; value: Value } | { acquired: false };

/** The second caller is turned away and does not wait. The holder itself may claim again. */
export async function tryWithWorkflowTaskMutation<Value>(
  key: string,
  operation: () => Promise<Value>,
): Promise<Claimed<Value>> {
  const inherited = heldClaimsContext.getStore() ?? new Map<string, symbol>();
  const holder = holders.get(key);
  if (holder !== undefined) {
    if (inherited.get(key) !== holder) return { acquired: false };
    return { acquired: true, value: await operation() };
  }
  const token = Symbol(key);
  holders.set(key, token);
  try {
    const held = new Map(inherited).set(key, token);
    return { acquired: true, value: await heldClaimsContext.run(held, operation) };
  } finally {
    holders.delete(key);
  }
}

const holders = new Map<string, symbol>();

export function getWorkflowTaskMutationKey(config: ClaimHost, taskId: string): string {
  return [config.getStorage().getWorkflowRunsDir(), 'run', taskId].join('\0');
}

/** While the files of a run are written, they may not be deleted. Gives a function that ends it. */
export function markWorkflowRunPersistenceActive(config: ClaimHost, runId: string): () => void {
  const key = getWorkflowTaskMutationKey(config, runId);
  writers.set(key, (writers.get(key) ?? 0) + 1);
  let isReleased = false;
  return () => {
    if (isReleased) return;
    isReleased = true;
    const left = (writers.get(key) ?? 1) - 1;
    if (left > 0) writers.set(key, left);
    else writers.delete(key);
  };
}

export function isWorkflowRunPersistenceActive(config: ClaimHost, runId: string): boolean {
  return writers.has(getWorkflowTaskMutationKey(config, runId));
}

const writers = new Map<string, number>();
