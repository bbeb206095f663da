/**
 * What the last restore of files has replaced, kept beside the copies: "Undo" must also be there for
 * who resumes the session, and after a restore that was cut off.
 */
import { join } from 'node:path';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { atomicWriteJSON } from '../../utils/files/atomicWrite.ts';
import { readTextIfPresent } from '../../utils/files/readTextIfPresent.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { readMember } from '../../utils/json/members.ts';
import { getBackupFolder } from './backups.ts';

export interface ReplacedFiles {
  /** How many restores there were. */
  count: number;
  /** Names of the copies by the paths of the files. Null stands for a file that was not there. */
  copies: Record<string, string | null>;
  /** How the files stood on the disk after a rewind; empty for one that was gone. */
  states?: Record<string, string>;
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
  const copies = readMember(value, 'copies');
  const states = readMember(value, 'states') ?? {};
  return (
    typeof readMember(value, 'count') === 'number' &&
    isRecord(copies) &&
    Object.values(copies).every(name => name === null || typeof name === 'string') &&
    isRecord(states) &&
    Object.values(states).every(state => typeof state === 'string')
  );
}

const log = createDebugLogger('FILE_HISTORY');
