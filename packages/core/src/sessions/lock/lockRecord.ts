// The lock file of a session names the process that may write its transcript, or, when the last
// writer handed the session over, the content that the next one must find.
import { isRecord } from '../../utils/json/isRecord.ts';
import { parseJson } from '../../utils/json/parseJson.ts';
import { isFilledText } from '../../utils/text/isFilledText.ts';

export type ProcessKind = (typeof PROCESS_KINDS)[number];

const PROCESS_KINDS = ['interactive', 'acp', 'daemon', 'unknown'] as const;

export const LOCK_SCHEMA_VERSION = 2;
const LEGACY_SCHEMA_VERSION = 1;

export interface LockOwner {
  /** Different for each lease. */
  owner_id: string;
  process_kind: ProcessKind;
  session_id: string;
  tarn_version: string | null;
  hostname: string;
  pid: number;
  /** Linux only: process ids mean something only within their namespace. */
  pid_namespace_id?: number;
  /** Tells the owner from a later process with the same id. */
  process_start_identity?: string;
  acquired_at: string;
}

export interface ActiveLockRecord extends LockOwner {
  schema_version: typeof LOCK_SCHEMA_VERSION;
  state: 'active';
}

export interface SealedLockRecord extends LockOwner {
  schema_version: typeof LOCK_SCHEMA_VERSION;
  state: 'sealed';
  sealed_at: string;
  transcript: SealedTranscriptProof;
}

/** From versions that knew no sealing. Counts as active. */
export interface LegacyLockRecord extends LockOwner {
  schema_version: typeof LEGACY_SCHEMA_VERSION;
  state?: undefined;
}

export type SessionWriterLockRecord = ActiveLockRecord | SealedLockRecord | LegacyLockRecord;

export interface SealedTranscriptProof {
  /** Below the runtime base directory, with `/` on every platform. */
  relative_path: string;
  exists: boolean;
  byte_length: number;
  sha256: string;
}

export function isLockRecord(value: unknown): value is SessionWriterLockRecord {
  if (!isRecord(value) || !hasValidOwnerFields(value)) return false;
  if (value['schema_version'] === LEGACY_SCHEMA_VERSION) return !('state' in value);
  if (value['schema_version'] !== LOCK_SCHEMA_VERSION) return false;
  if (value['state'] === 'active') return true;
  return (
    value['state'] === 'sealed' &&
    isDateTime(value['sealed_at']) &&
    isSealedTranscriptProof(value['transcript'])
  );
}

export function hasValidOwnerFields(record: Record<string, unknown>): boolean {
  const { pid_namespace_id: namespace, process_start_identity: start } = record;
  return (
    isFilledText(record['session_id']) &&
    isFilledText(record['owner_id']) &&
    isFilledText(record['hostname']) &&
    isCount(record['pid'], 1) &&
    (namespace === undefined || isCount(namespace, 1)) &&
    (start === undefined || isFilledText(start)) &&
    PROCESS_KINDS.some(kind => kind === record['process_kind']) &&
    isDateTime(record['acquired_at']) &&
    (record['tarn_version'] === null || typeof record['tarn_version'] === 'string')
  );
}

export function isSealedTranscriptProof(value: unknown): value is SealedTranscriptProof {
  if (!isRecord(value)) return false;
  const { relative_path: path, exists, byte_length: length, sha256 } = value;
  return (
    isFilledText(path) &&
    typeof exists === 'boolean' &&
    isCount(length, 0) &&
    (exists || length === 0) &&
    typeof sha256 === 'string' &&
    /^[0-9a-f]{64}$/.test(sha256)
  );
}

export function parseLockRecord(text: string): SessionWriterLockRecord | undefined {
  const value = parseJson(text);
  return isLockRecord(value) ? value : undefined;
}

/** A lock that a later version wrote can't be judged here, so it must not be taken away. */
export function isFromLaterVersion(text: string): boolean {
  const value = parseJson(text);
  return isRecord(value) && isCount(value['schema_version'], LOCK_SCHEMA_VERSION + 1);
}

function isCount(value: unknown, least: number): boolean {
  return Number.isSafeInteger(value) && Number(value) >= least;
}

function isDateTime(value: unknown): boolean {
  return typeof value === 'string' && !Number.isNaN(Date.parse(value));
}
