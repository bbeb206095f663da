/**
 * Backups that were added to a snapshot, noted in a file beside them. The transcript takes those of many
 * files in one record, but the program may be killed right after the first change.
 */
import { appendFileSync, mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { parseLinesTolerant } from '../../utils/files/jsonl.ts';
import { readTextIfPresent } from '../../utils/files/readTextIfPresent.ts';
import { getBackupFolder } from './backups.ts';
import {
  collectBackups,
  deserializeSnapshots,
  type FileHistorySnapshot,
  serializeSnapshot,
} from './snapshots.ts';

export function noteAddedBackups(sessionId: string, addition: FileHistorySnapshot): void {
  const path = getNotePath(sessionId);
  // The line feed comes first: a line that a kill has torn must not take the next one with it.
  const line = `\n${JSON.stringify(serializeSnapshot(addition))}`;
  try {
    appendFileSync(path, line, { mode: 0o600 });
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT')) throw error;
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
    appendFileSync(path, line, { mode: 0o600 });
  }
}

type BackupAdder = (snapshots: readonly FileHistorySnapshot[]) => FileHistorySnapshot[];

/** Gives snapshots of the session's transcript the backups that they lack there. */
export function createBackupAdder(sessionId: string): BackupAdder {
  const noted = new Map<string, FileHistorySnapshot[]>();
  for (const addition of readAddedBackups(sessionId)) {
    const key = identify(addition);
    const earlier = noted.get(key);
    if (earlier) earlier.push(addition);
    else noted.set(key, [addition]);
  }
  return snapshots =>
    snapshots.map(snapshot => ({
      ...snapshot,
      trackedFileBackups: collectBackups([...(noted.get(identify(snapshot)) ?? []), snapshot]),
    }));
}

/** After a rewind, another prompt may have got the same id. */
function identify({ promptId, timestamp }: FileHistorySnapshot): string {
  return `${promptId} ${timestamp.getTime()}`;
}

function readAddedBackups(sessionId: string): FileHistorySnapshot[] {
  const path = getNotePath(sessionId);
  try {
    const text = readTextIfPresent(path)?.trim();
    return text ? deserializeSnapshots(parseLinesTolerant(text, path)) : [];
  } catch (error) {
    log.error('The notes of added backups could not be read:', error);
    return [];
  }
}

function getNotePath(sessionId: string): string {
  return join(getBackupFolder(sessionId), 'added.jsonl');
}

const log = createDebugLogger('FILE_HISTORY');
