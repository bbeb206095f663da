import path from 'node:path';
import { isRecord } from '../../utils/json/isRecord.ts';
import { isSubpath } from '../../utils/paths/paths.ts';

/** The files that the agent has touched, as they were when the work on one prompt began. */
export interface FileHistorySnapshot {
  promptId: string;
  timestamp: Date;
  /**
   * By tracking path. What is missing was as in the latest earlier snapshot that has it: with every
   * file in each of them, the transcript of a long session would grow with its square.
   */
  trackedFileBackups: Map<string, FileBackup>;
  /** Only what has come to the snapshot of this prompt since it was recorded last. */
  isAddition?: true;
}

export interface FileBackup {
  /** Null when there was no file. */
  backupFileName: string | null;
  version: number;
  backupTime: Date;
  /** There is no backup, although there should be one. The next tracked edit tries again. */
  failed?: true;
}

export interface SerializedSnapshot {
  promptId: string;
  timestamp: string;
  trackedFileBackups: Record<string, SerializedBackup>;
  isAddition?: true;
}

interface SerializedBackup {
  backupFileName: string | null;
  version: number;
  backupTime: string;
  failed?: true;
}

export const MAX_SNAPSHOTS = 100;

export function serializeSnapshot(snapshot: FileHistorySnapshot): SerializedSnapshot {
  const { promptId, timestamp, trackedFileBackups, isAddition } = snapshot;
  const backups = [...trackedFileBackups].map(([file, backup]) => {
    const { backupFileName, version, backupTime, failed } = backup;
    const serialized: SerializedBackup = {
      backupFileName,
      version,
      backupTime: backupTime.toISOString(),
      ...(failed && { failed }),
    };
    return [file, serialized] as const;
  });
  return {
    promptId,
    timestamp: timestamp.toISOString(),
    trackedFileBackups: Object.fromEntries(backups),
    ...(isAddition && { isAddition }),
  };
}

/** What can't be understood is left out: an old or damaged transcript must not stop a session. */
export function deserializeSnapshots(snapshots: readonly unknown[]): FileHistorySnapshot[] {
  return snapshots.filter(isSerializedSnapshot).map(snapshot => ({
    promptId: snapshot.promptId,
    timestamp: safeParseDate(snapshot.timestamp),
    trackedFileBackups: new Map(
      Object.entries(snapshot.trackedFileBackups)
        .filter((entry): entry is [string, SerializedBackup] => isSerializedBackup(entry[1]))
        .map(([file, { backupFileName, version, backupTime, failed }]) => [
          file,
          {
            backupFileName,
            version,
            backupTime: safeParseDate(backupTime),
            ...(failed && { failed }),
          },
        ]),
    ),
    ...(snapshot.isAddition && { isAddition: true }),
  }));
}

/** Collects the snapshots of a session while its transcript is read. */
export class SessionFileHistoryAccumulator {
  private readonly seen = new Set<string>();
  private readonly retained = new Map<string, FileHistorySnapshot>();

  add(record: object): void {
    for (const snapshot of deserializeSnapshots(readSnapshots(record))) this.keep(snapshot);
  }

  finish(): FileHistorySnapshot[] | undefined {
    return this.retained.size > 0 ? [...this.retained.values()] : undefined;
  }

  /** A later record of the same prompt takes the place of the earlier one, unless it adds to it. */
  private keep({ isAddition, ...snapshot }: FileHistorySnapshot): void {
    const { promptId } = snapshot;
    const earlier = this.retained.get(promptId);
    if (this.seen.has(promptId) && !earlier) return;
    this.seen.add(promptId);
    if (isAddition && earlier) takeOverBackups(snapshot, earlier);
    this.retained.set(promptId, snapshot);
    if (this.retained.size <= MAX_SNAPSHOTS) return;
    const [oldest, next] = this.retained.values();
    if (!oldest || !next) return;
    this.retained.delete(oldest.promptId);
    takeOverBackups(next, oldest);
  }
}

/** The later snapshots go on looking for them when the oldest one is given up. */
export function takeOverBackups(next: FileHistorySnapshot, oldest: FileHistorySnapshot): void {
  next.trackedFileBackups = collectBackups([oldest, next]);
}

/** How the files were at the last of the snapshots. */
export function collectBackups(snapshots: readonly FileHistorySnapshot[]): Map<string, FileBackup> {
  return new Map(snapshots.flatMap(snapshot => [...snapshot.trackedFileBackups]));
}

/** The file as it was at the last of the snapshots. */
export function findBackup(
  snapshots: readonly FileHistorySnapshot[],
  trackingPath: string,
): FileBackup | undefined {
  const latest = snapshots.findLast(it => it.trackedFileBackups.has(trackingPath));
  return latest?.trackedFileBackups.get(trackingPath);
}

/** Files of the session's folder are kept by their relative path, so that the folder may move. */
export function maybeShortenFilePath(file: string, workingDirectory: string): string {
  if (!path.isAbsolute(file) || !isSubpath(workingDirectory, file)) return file;
  return path.relative(workingDirectory, file) || file;
}

export function expandFilePath(trackingPath: string, workingDirectory: string): string {
  return path.resolve(workingDirectory, trackingPath);
}

/** The same files, by their paths from another folder. */
export function countPathsFrom(
  folder: string,
  snapshot: FileHistorySnapshot,
  before: string,
): FileHistorySnapshot {
  const backups = [...snapshot.trackedFileBackups].map(
    ([file, backup]) =>
      [maybeShortenFilePath(expandFilePath(file, before), folder), backup] as const,
  );
  return { ...snapshot, trackedFileBackups: new Map(backups) };
}

export function getMaxVersion(
  snapshots: readonly FileHistorySnapshot[],
  trackingPath: string,
): number {
  const versions = snapshots.map(it => it.trackedFileBackups.get(trackingPath)?.version ?? 0);
  return Math.max(0, ...versions);
}

/** A malformed date reads as the epoch. */
export function safeParseDate(text: unknown): Date {
  const date = new Date(typeof text === 'string' ? text : Number.NaN);
  return Number.isNaN(date.getTime()) ? new Date(0) : date;
}

function readSnapshots(record: object): readonly unknown[] {
  const { type, subtype, systemPayload }: Partial<Record<string, unknown>> = { ...record };
  if (type !== 'system' || subtype !== 'file_history_snapshot' || !isRecord(systemPayload))
    return [];
  const { snapshots } = systemPayload;
  return Array.isArray(snapshots) ? snapshots : [];
}

function isSerializedSnapshot(value: unknown): value is SerializedSnapshot {
  return (
    isRecord(value) &&
    typeof value['promptId'] === 'string' &&
    isRecord(value['trackedFileBackups'])
  );
}

function isSerializedBackup(value: unknown): value is SerializedBackup {
  if (!isRecord(value)) return false;
  const { backupFileName, version } = value;
  const isName = backupFileName === null || typeof backupFileName === 'string';
  return isName && Number.isInteger(version);
}
