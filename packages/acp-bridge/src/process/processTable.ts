/** Which processes there are, who has started them, and which group each one belongs to. */

import { spawnSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { createBreather } from '@tarn-code/core/utils/async/breathe';
import { isLinuxLike } from '@tarn-code/core/utils/process/processIdentity';
import { execCommand } from '@tarn-code/core/utils/process/processRunner';

export interface ProcessTable {
  rowsByPid: ReadonlyMap<number, ProcessRow>;
  childrenByParent: ReadonlyMap<number, readonly number[]>;
}

export interface ProcessRow {
  pgid: number;
  /** The process with which its terminal began, where the system tells. */
  session?: number;
  /** Dead, or ended and not asked for by its parent yet. */
  terminal: boolean;
  /** On the system's own clock, where it tells. */
  startedAt?: number;
}

interface ListedProcess {
  pid: number;
  parent: number;
  pgid: number;
  state?: string | undefined;
  threads?: number | undefined;
  startedAt?: number;
  session?: number;
}

/** Reads a listing such as that of `ps -A -o pid=,ppid=,pgid=,stat=`. */
export function parseProcessTable(
  listing: string,
  platform: NodeJS.Platform = process.platform,
): ProcessTable {
  const processes: ListedProcess[] = [];
  for (const line of listing.split('\n')) {
    const [, pid, parent, pgid, state, threads] = PROCESS_LINE.exec(line.trim()) ?? [];
    if (pid === undefined) continue;
    processes.push({
      pid: Number(pid),
      parent: Number(parent),
      pgid: Number(pgid),
      state,
      threads: threads === undefined ? undefined : Number(threads),
    });
  }
  return buildTable(processes, platform);
}

// Matches `812 1 812` and `812 1 812 Ss 4`.
const PROCESS_LINE = /^(\d+)\s+(\d+)\s+(\d+)(?:\s+([^\s\d]\S*)(?:\s+(\d+))?)?$/;

function buildTable(processes: Iterable<ListedProcess>, platform: NodeJS.Platform): ProcessTable {
  const rowsByPid = new Map<number, ProcessRow>();
  const childrenByParent = new Map<number, number[]>();
  for (const { pid, parent, pgid, state = '', threads, startedAt, session } of processes) {
    const isUsable = [pid, parent, pgid].every(Number.isSafeInteger) && pid > 0 && pgid > 0;
    if (!isUsable) continue;
    // The first thread of a program may have ended before the others.
    const isZombie = state.startsWith('Z') && (!isLinuxLike(platform) || threads === 1);
    const terminal = isZombie || state.startsWith('X');
    rowsByPid.set(pid, {
      pgid,
      terminal,
      ...(startedAt !== undefined && { startedAt }),
      ...(session !== undefined && { session }),
    });
    const siblings = childrenByParent.get(parent);
    if (siblings) siblings.push(pid);
    else childrenByParent.set(parent, [pid]);
  }
  if (rowsByPid.size === 0) throw new Error('process-table query returned no parseable rows');
  return { rowsByPid, childrenByParent };
}

export interface Ownership {
  groups: ReadonlySet<number>;
  rootIsGroupLeader: boolean;
  rootSeen: boolean;
  /** There were more processes than the walk may visit. */
  truncated: boolean;
}

/**
 * Walks through a process and all that it has started, to groups that they have made for themselves.
 * Processes of the same owner that have lost their parent are further places to begin, and the only ones
 * once the process itself has ended.
 */
export function collectOwnership(
  { rowsByPid, childrenByParent }: ProcessTable,
  rootPid: number,
  starts: Iterable<number> = [rootPid],
): Ownership {
  const groups = new Set<number>();
  const visited = new Set<number>();
  let truncated = false;
  let generation = [...starts];
  for (let depth = 0; generation.length > 0; depth++) {
    const next: number[] = [];
    for (const pid of generation) {
      if (visited.has(pid)) continue;
      if (visited.size >= MAX_OWNED_PROCESSES) {
        truncated = true;
        break;
      }
      visited.add(pid);
      const row = rowsByPid.get(pid);
      if (row) groups.add(row.pgid);
      const children = childrenByParent.get(pid) ?? [];
      if (depth < MAX_OWNERSHIP_DEPTH) next.push(...children);
      else if (children.length > 0) truncated = true;
    }
    generation = next;
  }
  const root = rowsByPid.get(rootPid);
  return {
    groups,
    rootIsGroupLeader: root?.pgid === rootPid,
    rootSeen: root !== undefined,
    truncated,
  };
}

export async function queryProcessTable(): Promise<ProcessTable> {
  if (isLinuxLike()) {
    const processes: ListedProcess[] = [];
    const breathe = createBreather(SLICE_MS);
    for (const found of readProcFolder()) {
      processes.push(found);
      await breathe();
    }
    return buildTable(processes, process.platform);
  }
  const { stdout } = await execCommand(PS.program, PS.args, {
    timeout: PROCESS_QUERY_TIMEOUT_MS,
    maxBuffer: MAX_LISTING_BYTES,
  });
  return parseProcessTable(stdout);
}

/** For a signal handler, in which nothing can be waited for. */
export function queryProcessTableSync(): ProcessTable {
  if (isLinuxLike()) return buildTable(readProcFolder(), process.platform);
  const { stdout, error } = spawnSync(PS.program, PS.args, {
    encoding: 'utf8',
    timeout: PROCESS_QUERY_TIMEOUT_MS,
    maxBuffer: MAX_LISTING_BYTES,
  });
  if (error) throw error;
  return parseProcessTable(stdout);
}

/** Needs no program: a phone may have no `ps`. */
function* readProcFolder(): Iterable<ListedProcess> {
  for (const name of readdirSync('/proc')) {
    const pid = Number(name);
    if (!pid) continue;
    let text: string;
    try {
      text = readFileSync(`/proc/${name}/stat`, 'latin1');
    } catch {
      // It has ended meanwhile.
      continue;
    }
    // The command's name may itself hold blanks and parentheses.
    const fields = text.slice(text.lastIndexOf(')') + 2).split(' ');
    const [state, parent, pgid, session] = fields;
    yield {
      pid,
      parent: Number(parent),
      pgid: Number(pgid),
      session: Number(session),
      state,
      threads: Number(fields[17]),
      startedAt: Number(fields[19]),
    };
  }
}

const PS = { program: 'ps', args: ['-A', '-o', 'pid=,ppid=,pgid=,stat='] };

/** The parent has other things to do. */
const SLICE_MS = 2;
const PROCESS_QUERY_TIMEOUT_MS = 2_000;
const MAX_LISTING_BYTES = 16 * 1024 * 1024;
export const MAX_OWNED_PROCESSES = 4_096;
export const MAX_OWNERSHIP_DEPTH = 64;
