/**
 * What restores of files have replaced, kept beside the copies: "Undo" must also be there for who
 * resumes the session, and after a restore that was cut off.
 */
import { join } from 'node:path';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { atomicWriteJSON } from '../../utils/files/atomicWrite.ts';
import { readTextIfPresent } from '../../utils/files/readTextIfPresent.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { readMember } from '../../utils/json/members.ts';
import { getBackupFolder } from './backups.ts';

export interface ReplacedSet {
  /** When the files were replaced, in milliseconds. */
  time?: number;
  /** Names of the copies by the paths of the files. Null stands for a file that was not there. */
  copies: Record<string, string | null>;
}

/** Of the last restore. */
export interface ReplacedFiles extends ReplacedSet {
  /** How many restores there were. */
  count: number;
  /** How the files stood on the disk after a rewind; empty for one that was gone. */
  states?: Record<string, string>;
  /** Of restores before it, the newest first. */
  older?: ReplacedSet[];
}

export function readReplacedFiles(sessionId: string): ReplacedFiles | undefined {
  try {
    const text = readTextIfPresent(getRecordPath(sessionId));
    const found: unknown = text === undefined ? undefined : JSON.parse(text);
    return isReplacedFiles(found) ? found : undefined;
  } catch (error) {
    log.error('The record of replaced files could not be read:', error);
    return undefined;
  }
}

export async function writeReplacedFiles(sessionId: string, files: ReplacedFiles): Promise<void> {
  await atomicWriteJSON(getRecordPath(sessionId), files, { mode: 0o600 });
}

function getRecordPath(sessionId: string): string {
  return join(getBackupFolder(sessionId), 'undo.json');
}

function isReplacedFiles(value: unknown): value is ReplacedFiles {
  const states = readMember(value, 'states') ?? {};
  const older = readMember(value, 'older') ?? [];
  return (
    typeof readMember(value, 'count') === 'number' &&
    isReplacedSet(value) &&
    isRecord(states) &&
    Object.values(states).every(state => typeof state === 'string') &&
    Array.isArray(older) &&
    older.every(isReplacedSet)
  );
}

function isReplacedSet(value: unknown): value is ReplacedSet {
  const copies = readMember(value, 'copies');
  return (
    typeof (readMember(value, 'time') ?? 0) === 'number' &&
    isRecord(copies) &&
    Object.values(copies).every(name => name === null || typeof name === 'string')
  );
}

const log = createDebugLogger('FILE_HISTORY');
