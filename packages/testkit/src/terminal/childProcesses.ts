import { readdirSync, readFileSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';

export interface ChildProcess {
  pid: number;
  command: string;
}

/**
 * What a program started and is still alive, also when it was sent to the background or its parent
 * has gone: it carries the mark in its environment, or belongs to the program's terminal session.
 * Only Linux tells; elsewhere nothing is found.
 */
export function findChildProcesses(mark: string, sessionLeader: number): ChildProcess[] {
  if (process.platform !== 'linux') return [];
  return readdirSync('/proc')
    .map(Number)
    .filter(pid => pid && pid !== sessionLeader)
    .filter(pid => {
      const [state = 'X', , , session] = statusFields(pid);
      if (HAS_ENDED.test(state)) return false;
      return Number(session) === sessionLeader || read(pid, 'environ').includes(mark);
    })
    .map(pid => ({ pid, command: read(pid, 'cmdline').replaceAll('\0', ' ').trim() }));
}

/** Looks until none is left or the time is over: a killed process needs a moment to go. */
export async function findLastingChildren(
  find: () => ChildProcess[],
  limitMs: number,
): Promise<ChildProcess[]> {
  const end = Date.now() + limitMs;
  for (;;) {
    const children = find();
    if (children.length === 0 || Date.now() >= end) return children;
    await wait(20);
  }
}

export function endProcesses(children: ChildProcess[]): void {
  for (const { pid } of children) {
    try {
      process.kill(pid, 'SIGKILL');
    } catch {
      // It ended by itself in the meantime.
    }
  }
}

/** Only its parent has not asked for it yet. */
const HAS_ENDED = /[ZX]/;

/** The fields behind the command's name, which may itself hold blanks and parentheses. */
function statusFields(pid: number): string[] {
  const status = read(pid, 'stat');
  return status ? status.slice(status.lastIndexOf(')') + 2).split(' ') : [];
}

function read(pid: number, file: string): string {
  try {
    return readFileSync(`/proc/${pid}/${file}`, 'utf8');
  } catch {
    // It has ended meanwhile, or belongs to somebody else.
    return '';
  }
}
