import { execFileSync } from 'node:child_process';

/**
 * How long something may take here and now that may take `ms` on a machine with nothing else to do. The
 * start of a bare program tells how busy this one is.
 */
export function allowedNow(ms: number): number {
  const startedAt = performance.now();
  for (let start = 0; start < STARTS; start++) execFileSync(process.execPath, ['-e', '0']);
  return ms * Math.max(1, (performance.now() - startedAt) / (STARTS * IDLE_START_MS));
}

const STARTS = 3;
const IDLE_START_MS = 50;
