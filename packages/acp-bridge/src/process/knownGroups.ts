import { collectOwnership, type Ownership, type ProcessTable } from './processTable.ts';

/**
 * The groups of one child and of all that it has started. The number of a group that has ended may soon
 * be that of a stranger, so each look at the table of processes confirms the groups, or drops them.
 */
export class KnownGroups {
  /** By the group, when the youngest member was started that was seen in it. */
  private readonly youngest = new Map<number, number>();
  private readonly rootPid: number;

  constructor(rootPid: number) {
    this.rootPid = rootPid;
    // The child leads its own group from the beginning.
    this.youngest.set(rootPid, Number.POSITIVE_INFINITY);
  }

  get size(): number {
    return this.youngest.size;
  }

  /** Those of what the child has started come first, and its own comes last. */
  inOrderOfEnd(): number[] {
    const others = [...this.youngest.keys()].filter(group => group !== this.rootPid);
    others.sort((a, b) => b - a);
    return this.youngest.has(this.rootPid) ? [...others, this.rootPid] : others;
  }

  delete(group: number): void {
    this.youngest.delete(group);
  }

  /** A child that has ended may have left its number to a stranger. */
  update(table: ProcessTable, hasChildEnded = false): Ownership {
    const members = findMembers(table);
    const isOurs = (group: number) => {
      const lastSeen = this.youngest.get(group) ?? Number.NEGATIVE_INFINITY;
      return members.get(group)?.some(({ startedAt = lastSeen }) => startedAt <= lastSeen) ?? false;
    };
    const confirmed = [...this.youngest.keys()].filter(isOurs);
    const pids = confirmed.flatMap(group => members.get(group)?.map(({ pid }) => pid) ?? []);
    const starts = hasChildEnded ? pids : [this.rootPid, ...pids];
    const ownership = collectOwnership(table, this.rootPid, starts);
    this.youngest.clear();
    const ownGroup = table.rowsByPid.get(process.pid)?.pgid;
    for (const group of ownership.groups) {
      const living = members.get(group);
      if (!living || group === ownGroup) continue;
      const startTimes = living.map(({ startedAt }) => startedAt ?? Number.POSITIVE_INFINITY);
      this.youngest.set(group, Math.max(...startTimes));
    }
    return ownership;
  }
}

interface Member {
  pid: number;
  startedAt?: number;
}

/** Those that have ended, and only wait for their parents to notice, keep no group alive. */
function findMembers({ rowsByPid }: ProcessTable): ReadonlyMap<number, Member[]> {
  const members = new Map<number, Member[]>();
  for (const [pid, { pgid, terminal, startedAt }] of rowsByPid) {
    if (terminal) continue;
    const member = { pid, ...(startedAt !== undefined && { startedAt }) };
    const others = members.get(pgid);
    if (others) others.push(member);
    else members.set(pgid, [member]);
  }
  return members;
}
