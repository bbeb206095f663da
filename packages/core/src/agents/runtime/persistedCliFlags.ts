/** How the program was started counts for an agent also when it goes on in a later run. */
import type { Config } from '../../config/config.ts';

/** Saved with the agent, in a file that may hold anything by then. */
export interface PersistedCliFlags {
  bare?: unknown;
  safeMode?: unknown;
  maxSubagentDepth?: unknown;
}

export function capturePersistedCliFlags(config: Config): PersistedCliFlags {
  const maxSubagentDepth = config.getMaxSubagentDepth();
  return {
    bare: config.getBareMode(),
    safeMode: config.isSafeMode(),
    ...(maxSubagentDepth !== undefined && { maxSubagentDepth }),
  };
}

/** Takes freedom away and gives none: a user who trusts less at this start than then has a reason. */
export function applyPersistedCliFlagOverrides(own: Config, flags: PersistedCliFlags): void {
  const { bare, safeMode, maxSubagentDepth: depth } = flags;
  if (bare === true) own.getBareMode = () => true;
  if (safeMode === true) own.isSafeMode = () => true;
  if (typeof depth === 'number' && Number.isInteger(depth) && depth >= 0) {
    const most = Math.min(depth, own.getMaxSubagentDepth() ?? depth);
    own.getMaxSubagentDepth = () => most;
  }
}
