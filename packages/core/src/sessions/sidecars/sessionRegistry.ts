// Each interactive session describes itself in a small file, so that others can list the running
// sessions and send them messages.
import { createHash } from 'node:crypto';
import { lstat, mkdir, readdir, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { Storage } from '../../config/storage/storage.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage, hasErrorCode } from '../../utils/errors/errors.ts';
import { atomicWriteJSON } from '../../utils/files/atomicWrite.ts';
import { openNoFollow } from '../../utils/files/fileIdentity.ts';
import {
  isPidAlive,
  isZombie,
  readLocalBootId,
  readPidNamespaceId,
  readProcStartToken,
} from '../../utils/process/processIdentity.ts';

export interface SessionRegistryRecord {
  pid: number;
  /** Null where process ids have no namespaces. */
  pidNs: number | null;
  /** Boot and start time of the process, joined by a colon. Null where the system doesn't tell. */
  procStart: string | null;
  sessionId: string;
  cwd: string;
  name: string;
  /** The address of the session's inbox, while it takes messages. */
  ipcPath?: string;
  /** What a sender has to present there. */
  ipcToken?: string;
  /** In milliseconds since the epoch. */
  startedAt: number;
}

export type SessionRecordPatch = Partial<
  Pick<SessionRegistryRecord, 'sessionId' | 'cwd' | 'name' | 'ipcPath' | 'ipcToken'>
>;

const RECORD_VERSION = 1;
const FILE_MODE = 0o600;
const OTHER_BOOT_LIMIT_MS = 7 * 24 * 60 * 60 * 1000;

const logger = createDebugLogger('SESSION_REGISTRY');

/** Publishes this process. Never fails; false when nothing was written. */
export async function registerSession(session: {
  sessionId: string;
  cwd: string;
}): Promise<boolean> {
  try {
    const { sessionId, cwd } = session;
    await mkdir(getRegistryFolder(), { recursive: true, mode: 0o700 });
    registeredPath = getOwnPath();
    await writeRecord(registeredPath, {
      pid: process.pid,
      pidNs: readPidNamespaceId(),
      procStart: readProcStartToken(process.pid),
      sessionId,
      cwd,
      name: deriveSessionName(cwd, sessionId),
      startedAt: Date.now(),
    });
    return true;
  } catch (error) {
    logger.debug(`registerSession failed: ${getErrorMessage(error)}`);
    return false;
  }
}

/** Where this process's record is, even if the per-user folder is another one by now. */
let registeredPath: string | undefined;

/** The interactive sessions that run on this machine, oldest first. */
export async function listLiveSessions(): Promise<SessionRegistryRecord[]> {
  const folder = getRegistryFolder();
  const names = await readdir(folder).catch(error => {
    if (hasErrorCode(error, 'ENOENT')) return [];
    throw error;
  });
  const paths = names
    .filter(name => /^\d+(-\d+)?\.json$/.test(name))
    .map(name => join(folder, name));
  const records = await Promise.all(paths.map(readLiveRecord));
  return records.filter(record => record !== undefined).sort((a, b) => a.startedAt - b.startedAt);
}

/** Also takes away what its owner can't any more. */
async function readLiveRecord(path: string): Promise<SessionRegistryRecord | undefined> {
  const found = await readRecord(path);
  if (found.status !== 'ok') return undefined;
  const place = locateOwner(found.record);
  if (place === 'running') return found.record;
  if (place === 'gone' || (place === 'other-boot' && (await isOld(path)))) {
    await rm(path, { force: true }).catch(error => {
      logger.debug(`A left-over record stays: ${getErrorMessage(error)}`);
    });
  }
  return undefined;
}

/** The process ids of another machine, which may share the folder, or of a container say nothing here. */
function locateOwner(
  record: SessionRegistryRecord,
): 'running' | 'gone' | 'other-boot' | 'other-namespace' {
  const { pid, pidNs, procStart } = record;
  if (procStart !== null && getBootId(procStart) !== readLocalBootId()) return 'other-boot';
  if (pidNs !== readPidNamespaceId()) return 'other-namespace';
  if (!isPidAlive(pid) || isZombie(pid)) return 'gone';
  const current = readProcStartToken(pid);
  return procStart === null || current === null || current === procStart ? 'running' : 'gone';
}

async function isOld(path: string): Promise<boolean> {
  const stats = await lstat(path).catch(() => undefined);
  return stats !== undefined && Date.now() - stats.mtimeMs > OTHER_BOOT_LIMIT_MS;
}

/** The folder's name in a readable form, with a mark that tells the sessions of one folder apart. */
export function deriveSessionName(cwd: string, sessionId: string): string {
  const cleaned = basename(cwd)
    .normalize('NFC')
    .replace(/[^\p{L}\p{M}\p{N}._-]+/gu, '-')
    .replace(/^-+|-+$/g, '');
  const mark = createHash('sha256').update(sessionId, 'utf8').digest('hex').slice(0, 2);
  return `${[...cleaned].slice(0, 32).join('') || 'session'}-${mark}`;
}

/** Changes this process's record. False when there is none that is certainly its own. */
export async function patchSessionRecord(patch: SessionRecordPatch): Promise<boolean> {
  try {
    const record = await readOwnRecord();
    if (!record) return false;
    await writeRecord(getOwnPath(), { ...record, ...patch });
    return true;
  } catch (error) {
    logger.debug(`patchSessionRecord failed: ${getErrorMessage(error)}`);
    return false;
  }
}

export async function readOwnSessionRecord(): Promise<SessionRegistryRecord | undefined> {
  try {
    return await readOwnRecord();
  } catch (error) {
    logger.debug(`readOwnSessionRecord failed: ${getErrorMessage(error)}`);
    return undefined;
  }
}

export async function unregisterSession(): Promise<void> {
  try {
    const path = getOwnPath();
    registeredPath = undefined;
    const found = await readRecord(path);
    if (found.status === 'unsupported-version' || found.status === 'read-error') return;
    if (found.status === 'ok' && !matchesLocalIdentity(found.record)) return;
    await rm(path, { force: true });
  } catch (error) {
    logger.debug(`unregisterSession failed: ${getErrorMessage(error)}`);
  }
}

/** Whether a record is this process's, and not one with the same id from before a restart. */
export function matchesLocalIdentity(record: SessionRegistryRecord): boolean {
  if (record.pid !== process.pid || record.pidNs !== readPidNamespaceId()) return false;
  if (record.procStart === null) return true;
  const bootId = getBootId(record.procStart);
  return !bootId || bootId === readLocalBootId();
}

async function readOwnRecord(): Promise<SessionRegistryRecord | undefined> {
  const found = await readRecord(getOwnPath());
  if (found.status !== 'ok' || !matchesLocalIdentity(found.record)) return undefined;
  const { procStart } = found.record;
  return procStart === null || procStart === readProcStartToken(process.pid)
    ? found.record
    : undefined;
}

function getBootId(procStart: string): string {
  return procStart.split(':', 1)[0] ?? '';
}

function getOwnPath(): string {
  if (registeredPath) return registeredPath;
  const namespaceId = readPidNamespaceId();
  const name = namespaceId === null ? `${process.pid}` : `${process.pid}-${namespaceId}`;
  return join(getRegistryFolder(), `${name}.json`);
}

function getRegistryFolder(): string {
  return join(Storage.getGlobalTarnDir(), 'sessions-live');
}

async function writeRecord(path: string, record: SessionRegistryRecord): Promise<void> {
  await atomicWriteJSON(
    path,
    { version: RECORD_VERSION, ...record },
    { mode: FILE_MODE, forceMode: true, noFollow: true },
  );
}

type RecordReading =
  | { status: 'ok'; record: SessionRegistryRecord }
  | { status: 'missing' | 'invalid' | 'unsupported-version' | 'read-error' };

async function readRecord(path: string): Promise<RecordReading> {
  let text: string;
  try {
    const file = await openNoFollow(path);
    try {
      text = await file.readFile('utf8');
    } finally {
      await file.close();
    }
  } catch (error) {
    return { status: hasErrorCode(error, 'ENOENT') ? 'missing' : 'read-error' };
  }
  try {
    return parseRecord(JSON.parse(text));
  } catch {
    return { status: 'invalid' };
  }
}

function parseRecord(value: Record<string, unknown> | null): RecordReading {
  const { version, ...record } = value ?? {};
  if (Number.isSafeInteger(version) && Number(version) > RECORD_VERSION) {
    return { status: 'unsupported-version' };
  }
  return version === RECORD_VERSION && isRegistryRecord(record)
    ? { status: 'ok', record }
    : { status: 'invalid' };
}

function isRegistryRecord(value: object): value is SessionRegistryRecord {
  const fields = new Map<string, unknown>(Object.entries(value));
  const isText = (name: string) => typeof fields.get(name) === 'string';
  const isId = (name: string) =>
    Number.isSafeInteger(fields.get(name)) && Number(fields.get(name)) > 0;
  return (
    isId('pid') &&
    (fields.get('pidNs') === null || isId('pidNs')) &&
    (fields.get('procStart') === null || isText('procStart')) &&
    ['sessionId', 'cwd', 'name'].every(isText) &&
    ['ipcPath', 'ipcToken'].every(name => fields.get(name) === undefined || isText(name)) &&
    Number.isFinite(fields.get('startedAt'))
  );
}
