/*
 * Keeps a bounded list of votes in memory and drops the oldest once a push exceeds the capacity.
 * Both snapshots cut the newest entries off the end through one helper, so a caller gets a new
 * array that shares its entry objects with the ring.
 */
import type { DecisionReason, ForbiddenReason } from './permissionPolicies.ts';

/** One vote, and what has become of it. */
export interface PermissionAuditEntry {
  at: number;
  requestId: string;
  sessionId: string;
  promptId?: string;
  originatorClientId?: string | undefined;
  allowedOptionIds: readonly string[];
  issuedAtMs: number;
  voterClientId: string | undefined;
  fromLoopback: boolean;
  optionId: string;
  outcome:
    | { kind: 'resolved'; reason: DecisionReason }
    | { kind: 'forbidden'; reason: ForbiddenReason };
}

/** The newest votes of a daemon's clients: who has allowed what. */
export class PermissionAuditRing {
  readonly capacity: number;
  private readonly entries: PermissionAuditEntry[] = [];

  constructor(capacity = DEFAULT_PERMISSION_AUDIT_RING_SIZE) {
    if (!Number.isInteger(capacity) || capacity < 1) {
      throw new Error(
        `PermissionAuditRing capacity must be a positive integer; got ${String(capacity)}`,
      );
    }
    this.capacity = capacity;
  }

  get size(): number {
    return this.entries.length;
  }

  push(entry: PermissionAuditEntry): void {
    this.entries.push(entry);
    // A push adds one entry, so one `shift` restores the bound.
    if (this.entries.length > this.capacity) this.entries.shift();
  }

  /** Oldest first. */
  snapshot(limit = this.capacity): PermissionAuditEntry[] {
    return takeNewest(this.entries, limit);
  }

  snapshotForSession(sessionId: string, limit = this.capacity): PermissionAuditEntry[] {
    // Filtering comes first, so the limit counts votes of this session only.
    return takeNewest(
      this.entries.filter(entry => entry.sessionId === sessionId),
      limit,
    );
  }
}

function takeNewest<Entry>(entries: readonly Entry[], limit: number): Entry[] {
  // `slice(-0)` would return the whole list, so a limit of 0 needs its own branch.
  return limit > 0 ? entries.slice(-limit) : [];
}

const DEFAULT_PERMISSION_AUDIT_RING_SIZE = 500;
