/** At most one service of a home runs its channels. The record says which one, and proves it. */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { getChannelsFolder } from '@tarn-code/channel-base/state/channelPaths';
import { getErrorMessage, hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { withFileLockSync } from '@tarn-code/core/utils/files/fileLock';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import {
  isLinuxLike,
  isPidAlive,
  isZombie,
  readLocalBootId,
  readPidNamespaceId,
  readProcStartToken,
} from '@tarn-code/core/utils/process/processIdentity';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';

/**
 * Stored as JSON and checked by `isServiceRecord` on the way back. A field added or changed here
 * needs the same change there, or a stored record may count as none.
 */
export interface ServiceRecord {
  owner: 'channel' | 'serve';
  pid: number;
  /** Tells the process from a later one with the same id. */
  procStart: string | null;
  /** Where the id means something. */
  pidNs: number | null;
  /**
   * Part of the identity that `isSameService` compares. It still tells two records apart when
   * `procStart` is null.
   */
  startedAt: string;
  channels: string[];
  /** The processes that a daemon has started for them. */
  workers?: ChannelWorkerInfo[];
}

export interface ChannelWorkerInfo {
  channels: string[];
  workspaceId?: string;
  workspaceCwd?: string;
  workerPid?: number;
}

export function getServiceRecordPath(): string {
  return join(getChannelsFolder(), 'service.pid');
}

/** The service that runs on this machine. The record of a dead one is deleted. */
export function readServiceRecord(): ServiceRecord | undefined {
  const path = getServiceRecordPath();
  const record = readRecord(path);
  // Three cases: a local live record is returned, a foreign one gives undefined but keeps its
  // file, and a local dead one or an unreadable one goes on to the deletion below.
  if (record && (!isLocal(record) || isAlive(record))) return isLocal(record) ? record : undefined;
  if (!existsSync(path)) return undefined;
  // Meanwhile a new service may have written its own.
  withRecordLock(() => {
    // The first reading was made without the lock, so the decision to delete rests on this second
    // one. Content that isn't a valid record is deleted too.
    const current = readRecord(path);
    if (!current || (isLocal(current) && !isAlive(current))) rmSync(path, { force: true });
  });
  return undefined;
}

/** Fails with `ServiceConflictError` when another service has the channels. */
export function writeServiceRecord(
  channels: readonly string[],
  owner: ServiceRecord['owner'] = 'channel',
): ServiceRecord {
  const path = getServiceRecordPath();
  // The start token and the namespace id are asked for a second time when the first reading gives
  // nothing, since a single failed reading would otherwise stop the start on Linux.
  const record: ServiceRecord = {
    owner,
    pid: process.pid,
    procStart: readProcStartToken(process.pid) ?? readProcStartToken(process.pid),
    pidNs: readPidNamespaceId() ?? readPidNamespaceId(),
    startedAt: new Date().toISOString(),
    channels: [...channels],
  };
  // Later nobody could tell the service from a stranger's process.
  if (isLinuxLike() && (record.procStart === null || record.pidNs === null)) {
    throw new Error(
      `Unable to read the process start token for PID ${process.pid}; refusing to write an impersonable Channel pidfile.`,
    );
  }
  // The check and the write share one lock. Without it, two starting services could both find no
  // live record and both go on.
  withRecordLock(() => {
    const current = readRecord(path);
    // This must come before the check for life: a pid from another boot or namespace says nothing
    // about the processes here.
    if (current && !isLocal(current)) {
      throw new ServiceConflictError(
        `Channel service pidfile ${path} holds a record this machine cannot verify, written before a reboot or by another machine or PID namespace sharing this home. Confirm no channel service is running, then delete that file to start again.`,
      );
    }
    if (current && isAlive(current)) {
      throw new ServiceConflictError(
        'Channel service was started concurrently. Use "tarn channel status" to inspect it.',
      );
    }
    // What is left here is a dead local record, invalid content or no file. It has to go first,
    // because the flag `wx` fails when the file exists.
    rmSync(path, { force: true });
    writeFileSync(path, `${JSON.stringify(record, null, 2)}\n`, { flag: 'wx', mode: 0o600 });
  });
  return record;
}

/** What the service runs changes while it lives. */
export function updateServiceRecord(
  expected: ServiceRecord,
  changes: Pick<ServiceRecord, 'channels' | 'workers'>,
): void {
  const path = getServiceRecordPath();
  withRecordLock(() => {
    const current = readRecord(path);
    // When another service has taken the record over, or it is gone, nothing is written and the
    // caller isn't told.
    if (!current || !isSameService(current, expected)) return;
    // The identity fields come from the stored record. A `workers` key that is present but
    // undefined removes the stored list, since JSON leaves such keys out; an absent key keeps it.
    const text = `${JSON.stringify({ ...current, ...changes }, null, 2)}\n`;
    writeFileSync(path, text, { mode: 0o600 });
  });
}

/** Only this very record. One that stays is swept by its next reader. */
export function removeServiceRecord(expected: ServiceRecord): void {
  const path = getServiceRecordPath();
  // A failure, for instance to get the lock, is written to stderr and not thrown, so the caller
  // can go on.
  try {
    withRecordLock(() => {
      const current = readRecord(path);
      if (current && isSameService(current, expected)) rmSync(path, { force: true });
    });
  } catch (error) {
    writeStderrLineSafe(`[Channel] ${path} is left behind: ${getErrorMessage(error)}`);
  }
}

function isSameService(one: ServiceRecord, other: ServiceRecord): boolean {
  return (
    one.pid === other.pid && one.procStart === other.procStart && one.startedAt === other.startedAt
  );
}

export type SignalOutcome = 'sent' | 'not-permitted' | 'refused';

/** Never reaches a process that has got the id of the service since. */
export function signalService(record: ServiceRecord, signal: NodeJS.Signals): SignalOutcome {
  // The start token is compared right before the signal, so a reused pid ends here as `refused`.
  if (!isAlive(record)) return 'refused';
  try {
    process.kill(record.pid, signal);
    return 'sent';
  } catch (error) {
    // EPERM means that the process exists but belongs to somebody else. Other errors, such as that
    // of a process that has just ended, count as `refused`.
    return hasErrorCode(error, 'EPERM') ? 'not-permitted' : 'refused';
  }
}

/**
 * Resolves to true once the process is gone, and to false when it outlasts the time. The check
 * comes before the deadline, so a timeout of 0 still finds a dead process. The wait can overrun by
 * about one poll: with 500 ms the checks fall at about 0, 200, 400 and 600 ms, and the last one
 * gives up.
 */
export async function waitForExit(record: ServiceRecord, timeoutMs: number): Promise<boolean> {
  const deadline = Date.now() + timeoutMs;
  while (isAlive(record)) {
    if (Date.now() >= deadline) return false;
    await wait(POLL_MS);
  }
  return true;
}

export class ServiceConflictError extends Error {
  override readonly name = 'ServiceConflictError';
  readonly code = 'channel_service_conflict';
}

/**
 * Makes the folder first, since on a new home the lock and the record have no place yet. `run`
 * must be synchronous: work that it leaves to a promise would go on after the lock is released.
 */
function withRecordLock<Result>(run: () => Result): Result {
  const path = getServiceRecordPath();
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  return withFileLockSync(path, run, { staleMs: LOCK_STALE_MS, waitMs: LOCK_WAIT_MS });
}

/**
 * Gives undefined both for no file and for content of the wrong shape. `readServiceRecord` tells
 * the two apart by `existsSync`.
 */
function readRecord(path: string): ServiceRecord | undefined {
  if (!existsSync(path)) return undefined;
  const stored = parseJson(readFileSync(path, 'utf8'));
  return isServiceRecord(stored) ? stored : undefined;
}

function isServiceRecord(value: unknown): value is ServiceRecord {
  if (!isRecord(value)) return false;
  const { owner, pid, procStart, pidNs, startedAt, channels, workers } = value;
  return (
    (owner === 'channel' || owner === 'serve') &&
    isPid(pid) &&
    (procStart === null || typeof procStart === 'string') &&
    (pidNs === null || typeof pidNs === 'number') &&
    typeof startedAt === 'string' &&
    areNames(channels) &&
    (workers === undefined || (Array.isArray(workers) && workers.every(isWorkerInfo)))
  );
}

function isWorkerInfo(value: unknown): value is ChannelWorkerInfo {
  if (!isRecord(value)) return false;
  const { channels, workspaceId, workspaceCwd, workerPid } = value;
  return (
    areNames(channels) &&
    [workspaceId, workspaceCwd].every(each => each === undefined || typeof each === 'string') &&
    (workerPid === undefined || isPid(workerPid))
  );
}

function areNames(value: unknown): value is string[] {
  return Array.isArray(value) && value.every(name => typeof name === 'string');
}

/**
 * Zero and negative numbers must not pass: `process.kill` takes them for process groups, so a
 * damaged record could signal far more than one process.
 */
function isPid(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) > 0;
}

/**
 * The part of the token before the first colon is the boot id: `b1:4711` is local while the boot
 * id is `b1`. Without a token the namespace alone decides.
 */
function isLocal({ pidNs, procStart }: ServiceRecord): boolean {
  const isThisBoot = procStart === null || procStart.split(':')[0] === readLocalBootId();
  return pidNs === readPidNamespaceId() && isThisBoot;
}

/**
 * A pid that exists isn't enough, since it may have been given to another process; the start token
 * must match as well. With a null token the pid has to suffice.
 */
function isAlive({ pid, procStart }: ServiceRecord): boolean {
  // A zombie still holds its pid but runs nothing any more.
  if (!isPidAlive(pid) || isZombie(pid)) return false;
  return procStart === null || readProcStartToken(pid) === procStart;
}

const LOCK_STALE_MS = 10_000;
const LOCK_WAIT_MS = 750;
const POLL_MS = 200;
