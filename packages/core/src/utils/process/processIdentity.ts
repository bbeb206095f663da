import { readFileSync, readlinkSync } from 'node:fs';
import { hasErrorCode } from '../errors/errors.ts';

/** False only when the system says that there is no such process; "not permitted" means alive. */
export function isPidAlive(pid: number): boolean {
  // Zero and negative numbers would ask about process groups.
  if (!Number.isSafeInteger(pid) || pid <= 0) return false;
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return !hasErrorCode(error, 'ESRCH');
  }
}

export { isPidAlive as isProcessAlive };

/** Changes with every start of the machine. Null where the system doesn't tell. */
export function readLocalBootId(): string | null {
  if (!isLinuxLike()) return null;
  try {
    return readFileSync('/proc/sys/kernel/random/boot_id', 'utf8').trim() || null;
  } catch {
    return null;
  }
}

/** Process ids mean the same process only within one namespace: containers have their own. */
export function readPidNamespaceId(): number | null {
  if (!isLinuxLike()) return null;
  try {
    const id = /^pid:\[(\d+)\]$/.exec(readlinkSync('/proc/self/ns/pid'))?.[1];
    return id ? Number(id) : null;
  } catch {
    return null;
  }
}

/**
 * Tells one run of a process id from a later one: the boot, and the time of the start within it.
 * Null where the system doesn't tell.
 */
export function readProcStartToken(pid: number): string | null {
  const bootId = readLocalBootId();
  const start = readProcStat(pid)?.[19];
  if (!bootId || !/^[0-9a-f-]+$/i.test(bootId) || !start || !/^\d+$/.test(start)) return null;
  return `${bootId}:${start}`;
}

/** Whether a process has ended and only waits for its parent to notice. */
export function isZombie(pid: number): boolean {
  return readProcStat(pid)?.[0]?.startsWith('Z') ?? false;
}

/** The fields after the program's name, which may itself hold blanks and parentheses. */
export function readProcStat(pid: number): string[] | undefined {
  if (!isLinuxLike() || !Number.isSafeInteger(pid) || pid <= 0) return undefined;
  try {
    const text = readFileSync(`/proc/${pid}/stat`, 'utf8');
    return text
      .slice(text.lastIndexOf(')') + 1)
      .trim()
      .split(/\s+/);
  } catch {
    return undefined;
  }
}

/** For questions about the kernel. A phone has Linux's `/proc`, but not its desktop. */
export function isLinuxLike(platform: NodeJS.Platform = process.platform): boolean {
  return platform === 'linux' || platform === 'android';
}
