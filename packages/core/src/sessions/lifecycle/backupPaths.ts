/*
 * Gathers the names of backups that a session's records still refer to, and turns a single name
 * into a path directly inside a given folder. Collecting silently drops names that are not plain,
 * while building a path throws for them.
 */
import { basename, dirname, resolve } from 'node:path';
import { readMember, readText } from '../../utils/json/members.ts';
import type { ChatRecord } from '../records/chatRecord.ts';

/** The files that the snapshots of these records can bring back. */
export function collectReferencedFileHistoryBackupNames(
  records: readonly ChatRecord[],
): Set<string> {
  // Each step tolerates a damaged payload: `toList` turns anything but an array into an empty
  // list, and `Object` turns a missing map into an empty object. Failed backups are left out, as
  // there is no copy behind them.
  const names = records
    .filter(({ type, subtype }) => type === 'system' && subtype === 'file_history_snapshot')
    .flatMap(({ systemPayload }) => toList(readMember(systemPayload, 'snapshots')))
    .flatMap(snapshot => Object.values(Object(readMember(snapshot, 'trackedFileBackups'))))
    .filter(backup => readMember(backup, 'failed') !== true)
    .flatMap(backup => readText(backup, 'backupFileName') ?? []);
  return new Set(names.filter(isPlainName));
}

/** Names come from a transcript, which anybody may have written. */
export function validatedBackupPath(folder: string, name: string): string {
  if (!name || basename(name) !== name) {
    throw new Error(`Invalid file-history backup name: ${name}`);
  }
  const root = resolve(folder);
  const path = resolve(root, name);
  // Catches `.` and `..`, which `basename` returns unchanged. In /a/b, `.` resolves to /a/b
  // itself, whose parent is /a and not /a/b.
  if (dirname(path) !== root) throw new Error(`File-history backup escapes its directory: ${name}`);
  return path;
}

function isPlainName(name: string): boolean {
  return name !== '' && name !== '.' && name !== '..' && basename(name) === name;
}

function toList(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : [];
}
