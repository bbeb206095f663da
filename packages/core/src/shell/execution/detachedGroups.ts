/** What a command has started in process groups of their own, as `setsid` does: no signal to its group gets there. */
import { spawnSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { readTree, walkDescendants } from '../../mcp/mcpProcessTree.ts';
import { isLinuxLike, readProcStat } from '../../utils/process/processIdentity.ts';

/**
 * Has to be asked while the command runs: afterwards its children belong to another process. One whose parent
 * has ended before is left alone: so do the servers of build tools and of `tmux` start, which are to stay.
 */
export function findDetachedGroups(leader: number): number[] {
  if (process.platform === 'win32') return [];
  // Each line has the process, its parent and its group.
  const lines = isLinuxLike() ? listByProcFolder() : listByPs();
  const descendants = walkDescendants(readTree(lines.join('\n'), /^(\d+) +(\d+) /), leader);
  const leaders = new Set(
    lines.flatMap(line => {
      const [pid, , group] = line.split(/ +/).map(Number);
      return pid !== undefined && pid === group ? [pid] : [];
    }),
  );
  return descendants.filter(pid => leaders.has(pid));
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
