// Whether the owner of a lock still runs. It counts as gone only when that is proven on this machine.
import { hostname } from 'node:os';
import {
  isLinuxLike,
  isPidAlive,
  isZombie,
  readLocalBootId,
  readPidNamespaceId,
  readProcStartToken,
} from '../../utils/process/processIdentity.ts';
import { execCommand } from '../../utils/process/processRunner.ts';
import type { LockOwner, SessionWriterLockRecord } from './lockRecord.ts';

export interface JudgedRecord {
  state: 'live' | 'stale';
  record: SessionWriterLockRecord;
  text: string;
}

export async function lockStateForRecord(
  record: SessionWriterLockRecord,
  text: string,
): Promise<JudgedRecord> {
  const isGone = isOwnedHere(record) && !(await isOwnerRunning(record));
  return { state: isGone ? 'stale' : 'live', record, text };
}

/** Whether the owner's process id can be looked up here: same host, and on Linux same boot and namespace. */
export function isOwnedHere(owner: LockOwner): boolean {
  if (owner.hostname !== hostname()) return false;
  if (!isLinuxLike()) return true;
  const bootId = readLocalBootId()?.toLowerCase();
  const namespaceId = readPidNamespaceId();
  return (
    bootId !== undefined &&
    namespaceId !== null &&
    getBootId(owner) === bootId &&
    owner.pid_namespace_id === namespaceId
  );
}

/** Looks at the processes of this machine, those of all users. */
export async function isOwnerRunning(owner: LockOwner): Promise<boolean> {
  // In a container without an init process, killed programs stay in the process table for ever.
  if (!isPidAlive(owner.pid) || isZombie(owner.pid)) return false;
  if (owner.process_start_identity === undefined) return true;
  const current = await readProcessStartIdentity(owner.pid);
  return current === undefined || current === owner.process_start_identity;
}

/** The boot during which a Linux process got its lock. */
export function getBootId(owner: LockOwner): string | undefined {
  return /^linux:([^:]*):/.exec(owner.process_start_identity ?? '')?.[1]?.toLowerCase();
}

/** Tells one run of a process id from a later one. Undefined where the system doesn't say. */
export async function readProcessStartIdentity(pid: number): Promise<string | undefined> {
  if (isLinuxLike()) {
    const token = readProcStartToken(pid);
    return token === null ? undefined : `linux:${token}`;
  }
  if (process.platform === 'darwin') {
    const start = await readProgramAnswer('/bin/ps', ['-o', 'lstart=', '-p', String(pid)]);
    return start && `darwin:${start}`;
  }
  if (process.platform === 'win32') {
    const script = `$targetProcess = Get-Process -Id ${pid} -ErrorAction Stop; $targetProcess.StartTime.ToUniversalTime().Ticks`;
    const ticks = await readProgramAnswer('powershell.exe', [
      '-NoProfile',
      '-NonInteractive',
      '-Command',
      script,
    ]);
    return ticks && /^\d+$/.test(ticks) ? `win32:${ticks}` : undefined;
  }
  return undefined;
}

async function readProgramAnswer(program: string, args: string[]): Promise<string | undefined> {
  try {
    const env = { ...process.env, LC_ALL: 'C', LANG: 'C', TZ: 'UTC' };
    const { stdout } = await execCommand(program, args, { timeout: 1000, env });
    return stdout.trim() || undefined;
  } catch {
    return undefined;
  }
}
