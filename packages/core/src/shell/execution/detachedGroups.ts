/** What a command has started in process groups of their own, as `setsid` does: no signal to its group gets there. */
import { spawnSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { readTree, walkDescendants } from '../../mcp/mcpProcessTree.ts';
import { isLinuxLike, readProcStat } from '../../utils/process/processIdentity.ts';
import { COMMAND_MARK } from './shellEnvironment.ts';

/**
 * Has to be asked while the command runs: afterwards nothing tells what belongs to it. On Linux it finds also
 * what has lost its parent, as with `setsid --fork`. The servers of build tools stay when the command that has
 * started them comes to its end, but not when the user stops it.
 */
export function findDetachedGroups(leader: number): number[] {
  if (process.platform === 'win32') return [];
  // Each line has the process, its parent and its group.
  const lines = isLinuxLike() ? listByProcFolder() : listByPs();
  const descendants = new Set(
    walkDescendants(readTree(lines.join('\n'), /^(\d+) +(\d+) /), leader),
  );
  const mark = readCommandMark(leader);
  const isMarked = (pid: number) => mark !== undefined && readCommandMark(pid) === mark;
  const groups = lines.flatMap(line => {
    const [pid = 0, , group = 0] = line.split(/ +/).map(Number);
    const isDetached = pid === group && descendants.has(pid);
    return isDetached || (group !== leader && isMarked(pid)) ? [group] : [];
  });
  return [...new Set(groups)];
}

/** Nothing for a process that has only the mark of the command from which this program was started. */
function readCommandMark(pid: number): string | undefined {
  if (!isLinuxLike()) return undefined;
  try {
    const environment = readFileSync(`/proc/${pid}/environ`, 'latin1').split('\0');
    const mark = environment.find(entry => entry.startsWith(`${COMMAND_MARK}=`))?.split('=')[1];
    return mark && mark !== process.env[COMMAND_MARK] ? mark : undefined;
  } catch {
    // It has ended, or belongs to another user.
    return undefined;
  }
}

function listByProcFolder(): string[] {
  return listProcesses().flatMap(name => {
    const [, parent, group] = (/^\d+$/.test(name) && readProcStat(Number(name))) || [];
    return group === undefined ? [] : [`${name} ${parent} ${group}`];
  });
}

function listProcesses(): string[] {
  try {
    return readdirSync('/proc');
  } catch {
    // A sandbox may hide them.
    return [];
  }
}

function listByPs(): string[] {
  const options = { encoding: 'utf8', timeout: PS_TIMEOUT_MS } as const;
  const { stdout } = spawnSync('ps', ['-A', '-o', 'pid=,ppid=,pgid='], options);
  return (stdout ?? '').split('\n').map(line => line.trim());
}

const PS_TIMEOUT_MS = 1_000;
