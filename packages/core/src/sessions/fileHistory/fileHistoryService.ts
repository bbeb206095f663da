import { rm } from 'node:fs/promises';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { realpathNearestExistingAsync } from '../../utils/paths/symlinks.ts';
import {
  checkOriginFileChanged,
  createBackup,
  isAnythingThere,
  resolveBackupPath,
  restoreBackup,
  statIfPresent,
} from './backups.ts';
import {
  expandFilePath,
  type FileBackup,
  type FileHistorySnapshot,
  getMaxVersion,
  MAX_SNAPSHOTS,
  maybeShortenFilePath,
} from './snapshots.ts';
import {
  compareEndpoints,
  computeDiffStatsForFile,
  type FileDiffStats,
  readEndpointContent,
  type TurnChanges,
  type TurnFileChange,
} from './turnDiffs.ts';

/** Absolute paths. */
export interface RewindResult {
  filesChanged: string[];
  filesFailed: string[];
}

/**
 * Takes the files that the agent has changed back to how they were before any earlier prompt. What
 * shell commands and people change is not followed, but goes with a file that the agent has changed.
 */
export class FileHistoryService {
  /** Oldest first, one for each prompt. */
  private snapshots: FileHistorySnapshot[] = [];
  /** Tracking paths. */
  private trackedFiles = new Set<string>();
  /** The work on backups: a snapshot, an edit and a rewind must not meet. */
  private lastTask: Promise<unknown> = Promise.resolve();

  private readonly sessionId: string;
  private readonly enabled: boolean;
  private workingDirectory: string;
  private readonly onSnapshot: (snapshot: FileHistorySnapshot) => void;

  constructor(
    sessionId: string,
    enabled: boolean,
    workingDirectory: string,
    onSnapshot: (snapshot: FileHistorySnapshot) => void = () => {},
  ) {
    this.sessionId = sessionId;
    this.enabled = enabled;
    this.workingDirectory = workingDirectory;
    this.onSnapshot = onSnapshot;
  }

  isEnabled(): boolean {
    return this.enabled;
  }

  restoreFromSnapshots(snapshots: readonly FileHistorySnapshot[]): void {
    this.snapshots = snapshots.map(snapshot => ({
      ...snapshot,
      trackedFileBackups: new Map(
        [...snapshot.trackedFileBackups].map(([file, backup]) => [
          maybeShortenFilePath(file, this.workingDirectory),
          backup,
        ]),
      ),
    }));
    this.collectTrackedFiles();
  }

  /** Files are kept by their path from the session's folder, so all are noted anew from another one. */
  changeWorkingDirectory(workingDirectory: string): Promise<void> {
    return this.inTurn(async () => {
      const absolute = this.snapshots.map(snapshot => ({
        ...snapshot,
        trackedFileBackups: new Map(
          [...snapshot.trackedFileBackups].map(([file, backup]) => [
            expandFilePath(file, this.workingDirectory),
            backup,
          ]),
        ),
      }));
      this.workingDirectory = workingDirectory;
      this.restoreFromSnapshots(absolute);
      for (const snapshot of this.snapshots) {
        if (snapshot.trackedFileBackups.size > 0) this.recordSnapshotUpdate(snapshot);
      }
    });
  }

  /** Backups may have been lost since the snapshots were recorded. */
  validateRestoredSnapshots(): Promise<void> {
    return this.inTurn(async () => {
      const exists = new Map<string, Promise<boolean>>();
      for (const { trackedFileBackups } of this.snapshots) {
        for (const [file, backup] of trackedFileBackups) {
          const name = backup.backupFileName;
          if (name === null) continue;
          if (!exists.has(name)) exists.set(name, this.hasBackup(name));
          if (await exists.get(name)) continue;
          trackedFileBackups.set(file, { ...backup, failed: true });
        }
      }
    });
  }

  /** Keeps how the tracked files are when the work on a prompt begins. Never fails. */
  async makeSnapshot(promptId: string): Promise<void> {
    if (!this.enabled) return;
    await this.inTurn(async () => {
      if (this.findSnapshot(promptId)) return;
      const timestamp = new Date();
      const backups = await Promise.all(
        [...this.trackedFiles].map(
          async file => [file, await this.backUpForSnapshot(file)] as const,
        ),
      );
      const snapshot = { promptId, timestamp, trackedFileBackups: new Map(backups) };
      this.snapshots.push(snapshot);
      const removed = this.snapshots.splice(0, this.snapshots.length - MAX_SNAPSHOTS);
      if (removed.length > 0) await this.cleanupOrphanedBackups(removed);
      this.recordSnapshotUpdate(snapshot);
    });
  }

  /** To be awaited before a tool changes a file. A failure never stops the tool. */
  async trackEdit(filePath: string): Promise<void> {
    if (!this.enabled) return;
    await this.inTurn(async () => {
      const snapshot = this.snapshots.at(-1);
      if (!snapshot) {
        log.error('FileHistory: Missing most recent snapshot');
        return;
      }
      try {
        const file = await this.findRealFile(filePath);
        const trackingPath = maybeShortenFilePath(file, this.workingDirectory);
        if (isGood(snapshot.trackedFileBackups.get(trackingPath))) return;
        const version = getMaxVersion(this.snapshots, trackingPath) + 1;
        const backup = await createBackup(file, version, this.sessionId);
        if (!this.snapshots.includes(snapshot)) return;
        snapshot.trackedFileBackups.set(trackingPath, backup);
        this.trackedFiles.add(trackingPath);
        this.recordSnapshotUpdate(snapshot);
        log.debug(`FileHistory: Tracked file modification for ${filePath}`);
      } catch (error) {
        log.error('FileHistory: trackEdit failed: ', error);
      }
    });
  }

  async rewind(promptId: string, truncateHistory = true): Promise<RewindResult> {
    if (!this.enabled) return { filesChanged: [], filesFailed: [] };
    return this.inTurn(async () => {
      const target = this.getSnapshot(promptId);
      log.debug(`FileHistory: Rewinding to snapshot for ${promptId}`);
      const result = await this.applySnapshot(target);
      // After a failure the whole history stays, so that it can be tried again.
      if (truncateHistory && result.filesFailed.length === 0) {
        const removed = this.snapshots.splice(this.snapshots.indexOf(target) + 1);
        this.collectTrackedFiles();
        await this.cleanupOrphanedBackups(removed);
      }
      log.debug(`FileHistory: Finished rewinding to ${promptId}`);
      return result;
    });
  }

  /** What a rewind to the prompt would take back. */
  async getRewindStats(promptId: string): Promise<FileDiffStats> {
    const total: FileDiffStats = { filesChanged: [], insertions: 0, deletions: 0 };
    if (!this.enabled) return total;
    return this.inTurn(async () => {
      for (const [file, backup] of this.getStateAt(this.getSnapshot(promptId))) {
        if (backup.failed || !(await this.differs(file, backup))) continue;
        const stats = await computeDiffStatsForFile(file, backup.backupFileName, this.sessionId);
        total.filesChanged.push(file);
        total.insertions += stats.insertions;
        total.deletions += stats.deletions;
      }
      return total;
    });
  }

  /** What changed during the work on each prompt, oldest first. */
  async getTurnChanges(): Promise<TurnChanges[]> {
    if (!this.enabled) return [];
    return this.inTurn(async () => {
      const turns: TurnChanges[] = [];
      for (const [index, { promptId, timestamp, trackedFileBackups }] of this.snapshots.entries()) {
        const next = this.snapshots[index + 1]?.trackedFileBackups;
        const files: TurnFileChange[] = [];
        for (const [trackingPath, backup] of trackedFileBackups) {
          const change = await this.compareWithNext(trackingPath, backup, next);
          if (change) files.push(change);
        }
        turns.push({ promptId, timestamp, files });
      }
      return turns;
    });
  }

  /** Deletes the backups that only the removed snapshots needed. */
  async cleanupOrphanedBackups(removed: readonly FileHistorySnapshot[]): Promise<void> {
    const live = getBackupNames(this.snapshots);
    const orphaned = [...getBackupNames(removed)].filter(name => !live.has(name));
    await Promise.all(
      orphaned.map(async name => {
        try {
          await rm(resolveBackupPath(name, this.sessionId), { force: true });
        } catch (error) {
          log.error(`FileHistory: cleanup failed for ${name}: ${error}`);
        }
      }),
    );
  }

  private async applySnapshot(target: FileHistorySnapshot): Promise<RewindResult> {
    const result: RewindResult = { filesChanged: [], filesFailed: [] };
    for (const [file, backup] of this.getStateAt(target)) {
      try {
        if (backup.failed) result.filesFailed.push(file);
        else if (await this.differs(file, backup)) {
          const isRestored = await this.restore(file, backup);
          result[isRestored ? 'filesChanged' : 'filesFailed'].push(file);
        }
      } catch (error) {
        log.error(`FileHistory: Could not restore ${file}: ${error}`);
        result.filesFailed.push(file);
      }
    }
    return result;
  }

  /** Files first touched later were until then as in the first backup made after the snapshot. */
  private getStateAt(target: FileHistorySnapshot): Map<string, FileBackup> {
    const state = new Map<string, FileBackup>();
    for (const { trackedFileBackups } of this.snapshots.slice(this.snapshots.indexOf(target))) {
      for (const [trackingPath, backup] of trackedFileBackups) {
        const file = expandFilePath(trackingPath, this.workingDirectory);
        if (!state.has(file)) state.set(file, backup);
      }
    }
    return state;
  }

  /** Writing through a link changes its target, and one file may be reached in several ways. */
  private async findRealFile(filePath: string): Promise<string> {
    const [file, folder] = await Promise.all([
      realpathNearestExistingAsync(expandFilePath(filePath, this.workingDirectory)),
      realpathNearestExistingAsync(this.workingDirectory),
    ]);
    return expandFilePath(maybeShortenFilePath(file, folder), this.workingDirectory);
  }

  private async differs(file: string, { backupFileName }: FileBackup): Promise<boolean> {
    if (backupFileName === null) return isAnythingThere(file);
    return checkOriginFileChanged(file, backupFileName, this.sessionId);
  }

  private async restore(file: string, { backupFileName }: FileBackup): Promise<boolean> {
    if (backupFileName !== null) return restoreBackup(file, backupFileName, this.sessionId);
    await rm(file);
    return true;
  }

  /** The latest backup serves again as long as the file is the same. */
  private async backUpForSnapshot(trackingPath: string): Promise<FileBackup> {
    const file = expandFilePath(trackingPath, this.workingDirectory);
    const latest = this.snapshots.at(-1)?.trackedFileBackups.get(trackingPath);
    const version = getMaxVersion(this.snapshots, trackingPath) + 1;
    try {
      if (isGood(latest) && !(await this.differs(file, latest))) return latest;
      return await createBackup(file, version, this.sessionId);
    } catch (error) {
      log.error(`FileHistory: Could not back up ${file}: ${error}`);
      return { backupFileName: null, version, backupTime: new Date(), failed: true };
    }
  }

  private async compareWithNext(
    trackingPath: string,
    backup: FileBackup,
    next: FileHistorySnapshot['trackedFileBackups'] | undefined,
  ): Promise<TurnFileChange | undefined> {
    const after = next?.get(trackingPath);
    if (backup.failed || after?.failed || (next && !after)) return undefined;
    if (after && after.backupFileName === backup.backupFileName) return undefined;
    const file = expandFilePath(trackingPath, this.workingDirectory);
    // What a large file is like can't be shown; that it is unchanged can be told all the same.
    if (!next && !(await this.differs(file, backup))) return undefined;
    const [old, current] = await Promise.all([
      readEndpointContent(backup, undefined, this.sessionId),
      readEndpointContent(after, next ? undefined : file, this.sessionId),
    ]);
    return compareEndpoints(trackingPath, old, current);
  }

  private findSnapshot(promptId: string): FileHistorySnapshot | undefined {
    return this.snapshots.find(snapshot => snapshot.promptId === promptId);
  }

  private getSnapshot(promptId: string): FileHistorySnapshot {
    const snapshot = this.findSnapshot(promptId);
    if (!snapshot) throw new Error('The selected snapshot was not found');
    return snapshot;
  }

  private collectTrackedFiles(): void {
    this.trackedFiles = new Set(
      this.snapshots.flatMap(snapshot => [...snapshot.trackedFileBackups.keys()]),
    );
  }

  private recordSnapshotUpdate(snapshot: FileHistorySnapshot): void {
    try {
      this.onSnapshot(snapshot);
    } catch (error) {
      log.error('FileHistory: A snapshot could not be recorded: ', error);
    }
  }

  private async hasBackup(name: string): Promise<boolean> {
    try {
      return (await statIfPresent(resolveBackupPath(name, this.sessionId))) !== undefined;
    } catch (error) {
      log.error(`FileHistory: Could not look for the backup ${name}: ${error}`);
      return false;
    }
  }

  private inTurn<Result>(task: () => Promise<Result>): Promise<Result> {
    const run = this.lastTask.then(task);
    this.lastTask = run.catch(() => {});
    return run;
  }
}

function isGood(backup: FileBackup | undefined): backup is FileBackup {
  return backup !== undefined && !backup.failed;
}

function getBackupNames(snapshots: readonly FileHistorySnapshot[]): Set<string> {
  const backups = snapshots.flatMap(snapshot => [...snapshot.trackedFileBackups.values()]);
  return new Set(backups.map(backup => backup.backupFileName).filter(name => name !== null));
}

const log = createDebugLogger('FILE_HISTORY');
