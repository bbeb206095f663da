export interface DaemonLogPolicy {
  /** The size at which the active file becomes an archive. */
  maxBytes: number;
  maxArchives: number;
  /** Longer records are cut. */
  maxRecordBytes: number;
  /** What may wait for the disk. */
  maxPendingBytes: number;
  lockStaleMs: number;
  lockUpdateMs: number;
  /** How long the end of the daemon waits for the disk. */
  closeDrainBudgetMs: number;
}

const MIB = 1024 * 1024;

const DEFAULT_POLICY: DaemonLogPolicy = {
  maxBytes: 10 * MIB,
  maxArchives: 5,
  maxRecordBytes: 64 * 1024,
  maxPendingBytes: 4 * MIB,
  lockStaleMs: 30_000,
  lockUpdateMs: 10_000,
  closeDrainBudgetMs: 2_000,
};

export function resolvePolicy(overrides: Partial<DaemonLogPolicy> = {}): DaemonLogPolicy {
  const policy = { ...DEFAULT_POLICY, ...overrides };
  for (const [name, value] of Object.entries(policy)) {
    if (!Number.isFinite(value) || value < 0) {
      throw new TypeError(`Invalid daemon logger policy ${name}=${value}`);
    }
  }
  const { maxBytes, maxArchives, maxRecordBytes, maxPendingBytes } = policy;
  if ([maxBytes, maxArchives, maxRecordBytes, maxPendingBytes].includes(0)) {
    throw new TypeError('Daemon logger size/count policy values must be positive');
  }
  if (maxRecordBytes > maxBytes) {
    throw new TypeError('Daemon logger maxRecordBytes must not exceed maxBytes');
  }
  if (maxRecordBytes > maxPendingBytes) {
    throw new TypeError('Daemon logger maxRecordBytes must not exceed maxPendingBytes');
  }
  return policy;
}
