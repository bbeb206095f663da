import { rm, stat } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { hasVerifiableInode, statsMatchValidatedIdentity } from '../../utils/files/fileIdentity.ts';
import {
  readEntryStatus,
  readExactStatus,
  readFileState,
  readFileStatus,
} from '../../utils/files/fileStatus.ts';
import { isSubpath } from '../../utils/paths/paths.ts';
import {
  realpathNearestExisting,
  realpathNearestExistingAsync,
} from '../../utils/paths/symlinks.ts';
import { createBackupAdder } from './addedBackups.ts';
import {
  checkOriginFileChanged,
  createBackup,
  keepReplaced,
  resolveBackupPath,
  restoreBackup,
} from './backups.ts';
import { type ReplacedSet, readReplacedFiles, writeReplacedFiles } from './replacedFiles.ts';
import {
  collectBackups,
  countPathsFrom,
  expandFilePath,
  type FileBackup,
  type FileHistorySnapshot,
  findBackup,
  getMaxVersion,
  MAX_SNAPSHOTS,
  maybeShortenFilePath,
  takeOverBackups,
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
  /** These lie outside of the project, and stay as they are unless the user has agreed to them. */
  filesOutside?: string[];
}

export interface RewindStats extends FileDiffStats {
  /** Also among the changed ones. */
  filesOutside: string[];
  /** There is no copy of them. */
  filesFailed: string[];
}

export interface RewindOptions {
  /** False keeps the later snapshots, for files that go back without the conversation. */
  truncateHistory?: boolean;
  restoresOutside?: boolean;
}

/**
 * Takes the files that the agent has changed back to how they were before any earlier prompt. What
 * shell commands and people change is not followed, but goes with a file that the agent has changed.
 */
export class FileHistoryService {
  /** Oldest first, one for each prompt. */
  private snapshots: FileHistorySnapshot[] = [];
  /** Those of prompts that were taken back. Until the next one, the user can return to them. */
  private leftSnapshots: FileHistorySnapshot[] = [];
  /**
   * The highest one of each file. None is given twice, since a transcript may still name a backup that no
   * snapshot needs any more.
   */
  private readonly versions = new Map<string, number>();
  /** The work on backups: a snapshot, an edit and a rewind must not meet. */
  private lastTask: Promise<unknown> = Promise.resolve();

  private readonly sessionId: string;
  private readonly enabled: boolean;
  workingDirectory: string;
  private readonly onSnapshot: (snapshot: FileHistorySnapshot) => unknown;
  private readonly countRewinds: () => number;
  private readonly onCopyFailure: (error: unknown) => unknown;
  /** As it was at the latest snapshot. Nothing when later ones are recorded that are given up. */
  private lastRewindCount: number | undefined = 0;
  /** By tracking path: changed after the latest snapshot, without a copy of how they were then. */
  private readonly lostEdits = new Set<string>();
  /** Devices and inodes of the files that the agent has changed, under all their names. */
  private readonly linkedFiles = new Set<string>();
  /** What the last restore has replaced. Read when it is first asked for. */
  private replaced: ReplacedCopies | undefined;
  /** What restores before it have replaced, and what nobody has brought back. The newest come first. */
  private olderReplaced: readonly ReplacedCopies[] = [];
  /** How the files of the last rewind stood on the disk when it was done. */
  private statesAfterRewind: Record<string, string> = {};
  private restoreCount = 0;
  /** Files that had the bytes of their backup, and how they stood on the disk then. */
  private readonly knownStates = new Map<string, string>();

  constructor(
    sessionId: string,
    enabled: boolean,
    workingDirectory: string,
    onSnapshot: (snapshot: FileHistorySnapshot) => unknown = () => {},
    countRewinds: () => number = () => 0,
    onCopyFailure: (error: unknown) => unknown = () => {},
  ) {
    this.sessionId = sessionId;
    this.enabled = enabled;
    this.workingDirectory = workingDirectory;
    this.onSnapshot = onSnapshot;
    this.countRewinds = countRewinds;
    this.onCopyFailure = onCopyFailure;
  }

  isEnabled(): boolean {
    return this.enabled;
  }

  /** Takes up what a transcript holds. Its paths count from `folder`. */
  restoreFromSnapshots(
    snapshots: readonly FileHistorySnapshot[],
    folder: string = this.workingDirectory,
  ): void {
    this.takeSnapshots(createBackupAdder(this.sessionId)(snapshots), folder);
  }

  private takeSnapshots(snapshots: readonly FileHistorySnapshot[], folder: string): void {
    this.snapshots = this.countFrom(folder, snapshots);
  }

  private countFrom(
    folder: string,
    snapshots: readonly FileHistorySnapshot[],
  ): FileHistorySnapshot[] {
    return snapshots.map(it => countPathsFrom(this.workingDirectory, it, folder));
  }

  /** Files are kept by their path from the session's folder, so all are noted anew from another one. */
  changeWorkingDirectory(workingDirectory: string): Promise<void> {
    return this.inTurn(async () => {
      const before = this.workingDirectory;
      this.workingDirectory = workingDirectory;
      this.takeSnapshots(this.snapshots, before);
      this.leftSnapshots = this.countFrom(before, this.leftSnapshots);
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
      await this.cleanupOrphanedBackups(this.leftSnapshots.splice(0));
      const timestamp = new Date();
      const rewindCount = this.countRewinds();
      // Who resumes the session reads other snapshots before this one, so it has to hold everything.
      const isWhole = rewindCount !== this.lastRewindCount;
      this.lastRewindCount = rewindCount;
      const trackedFileBackups = new Map<string, FileBackup>();
      await Promise.all(
        [...collectBackups(this.snapshots)].map(async ([file, latest]) => {
          const backup = await this.backUpForSnapshot(file, latest);
          if (isWhole || backup !== latest) trackedFileBackups.set(file, backup);
        }),
      );
      const snapshot = { promptId, timestamp, trackedFileBackups };
      this.snapshots.push(snapshot);
      this.lostEdits.clear();
      await this.removeOldest();
      this.recordSnapshotUpdate(snapshot);
    });
  }

  /** To be awaited before a tool changes a file. A failure never stops the tool. */
  async trackEdit(filePath: string): Promise<void> {
    if (!this.enabled) return;
    let recorded: Promise<void> | undefined;
    await this.inTurn(async () => {
      const snapshot = this.snapshots.at(-1);
      if (!snapshot) {
        log.error('FileHistory: Missing most recent snapshot');
        return;
      }
      try {
        const file = this.findRealFile(filePath);
        const trackingPath = maybeShortenFilePath(file, this.workingDirectory);
        this.linkedFiles.add(identify(file));
        // Every snapshot has looked at all files that were known by then.
        if (isGood(findBackup(this.snapshots, trackingPath))) return;
        // By now it holds what the agent has written.
        if (this.lostEdits.has(trackingPath) || (await this.hasBackupByOtherName(file))) return;
        const version = this.takeVersion(file);
        const backup = await createBackup(file, version, this.sessionId).catch((error: unknown) => {
          log.error(`FileHistory: Could not back up ${file}: ${error}`);
          this.lostEdits.add(trackingPath);
          this.onCopyFailure(error);
          return createFailedBackup(version);
        });
        if (!this.snapshots.includes(snapshot)) return;
        snapshot.trackedFileBackups.set(trackingPath, backup);
        const addition = new Map([[trackingPath, backup]]);
        recorded = this.recordSnapshotUpdate({
          ...snapshot,
          trackedFileBackups: addition,
          isAddition: true,
        });
        log.debug(`FileHistory: Tracked file modification for ${filePath}`);
      } catch (error) {
        log.error('FileHistory: trackEdit failed: ', error);
      }
    });
    // The program may be killed right after the change, and an unknown backup brings nothing back.
    await recorded;
  }

  async rewind(
    promptId: string,
    { truncateHistory = true, restoresOutside = false }: RewindOptions = {},
  ): Promise<RewindResult> {
    if (!this.enabled) return { filesChanged: [], filesFailed: [] };
    return this.inTurn(async () => {
      const target = this.getSnapshot(promptId);
      log.debug(`FileHistory: Rewinding to snapshot for ${promptId}`);
      const files = [...this.getStateAt(target)];
      const allowed = files.filter(([file]) => restoresOutside || this.isInProject(file));
      const result = await this.restoreFiles(allowed);
      const filesOutside = restoresOutside ? [] : await this.findChangedOutside(files);
      // After a failure the whole history stays, so that it can be tried again.
      if (truncateHistory && result.filesFailed.length === 0) {
        const removed = this.snapshots.splice(this.snapshots.indexOf(target) + 1);
        this.lastRewindCount = undefined;
        this.leftSnapshots.unshift(...removed);
      }
      log.debug(`FileHistory: Finished rewinding to ${promptId}`);
      return { ...result, ...(filesOutside.length > 0 && { filesOutside }) };
    });
  }

  /** The conversation goes on where it was before its last rewinds. The files stay as they are. */
  returnToLeftSnapshots(): Promise<void> {
    return this.inTurn(async () => {
      this.snapshots.push(...this.leftSnapshots.splice(0));
    });
  }

  /** How many files `undoRestore` would bring back to what they held before the last restore. */
  countReplaced(): number {
    return this.enabled ? this.getReplaced().copies.size : 0;
  }

  /** What earlier restores have replaced; these can be undone, too. */
  listOlderReplaced(): readonly ReplacedCopies[] {
    // Reads the record, if nobody has asked for it yet.
    if (this.countReplaced() === 0 && this.olderReplaced.length === 0) return [];
    return this.olderReplaced;
  }

  /** What it replaces is kept in turn, so a second call takes the first one back. */
  undoRestore(replaced?: ReplacedCopies): Promise<RewindResult> {
    return this.inTurn(() => this.restoreFiles([...(replaced ?? this.getReplaced()).copies], true));
  }

  /** What a rewind to the prompt would take back. */
  async getRewindStats(promptId: string): Promise<RewindStats> {
    const total: RewindStats = {
      filesChanged: [],
      insertions: 0,
      deletions: 0,
      filesOutside: [],
      filesFailed: [],
    };
    if (!this.enabled) return total;
    return this.inTurn(async () => {
      for (const [file, backup] of this.getStateAt(this.getSnapshot(promptId))) {
        if (backup.failed) total.filesFailed.push(file);
        if (backup.failed || !(await this.differs(file, backup))) continue;
        if (!this.isInProject(file)) total.filesOutside.push(file);
        const stats = await computeDiffStatsForFile(file, backup.backupFileName, this.sessionId);
        total.filesChanged.push(file);
        total.insertions += stats.insertions;
        total.deletions += stats.deletions;
      }
      return total;
    });
  }

  /**
   * By the id of each prompt: how many files of the project a rewind to it would change. Those without a copy
   * count, too: the rewind fails by them.
   */
  async countChangedSince(): Promise<Map<string, number>> {
    if (!this.enabled) return new Map();
    return this.inTurn(async () => {
      // Most snapshots share their backups.
      const verdicts = new Map<string, Promise<boolean>>();
      const isChanged = (file: string, backup: FileBackup) => {
        const key = `${backup.backupFileName}\0${file}`;
        const verdict = verdicts.get(key) ?? this.differs(file, backup);
        verdicts.set(key, verdict);
        return verdict;
      };
      const counts = new Map<string, number>();
      for (const snapshot of this.snapshots) {
        let count = 0;
        for (const [file, backup] of this.getStateAt(snapshot)) {
          if (!this.isInProject(file)) continue;
          if (backup.failed || (await isChanged(file, backup))) count++;
        }
        counts.set(snapshot.promptId, count);
      }
      return counts;
    });
  }

  /** What changed during the work on each prompt, oldest first. */
  async getTurnChanges(): Promise<TurnChanges[]> {
    if (!this.enabled) return [];
    return this.inTurn(async () => {
      const turns: TurnChanges[] = [];
      for (const [index, { promptId, timestamp }] of this.snapshots.entries()) {
        const next = this.snapshots[index + 1]?.trackedFileBackups;
        const files: TurnFileChange[] = [];
        for (const [trackingPath, backup] of collectBackups(this.snapshots.slice(0, index + 1))) {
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
    await this.removeBackups([...getBackupNames(removed)].filter(name => !live.has(name)));
  }

  private async removeBackups(names: ReadonlyArray<string | null>): Promise<void> {
    await Promise.all(
      names.map(async name => {
        if (name === null) return;
        try {
          await rm(resolveBackupPath(name, this.sessionId), { force: true });
        } catch (error) {
          log.error(`FileHistory: cleanup failed for ${name}: ${error}`);
        }
      }),
    );
  }

  private async restoreFiles(
    files: ReadonlyArray<readonly [string, FileBackup]>,
    isUndo = false,
  ): Promise<RewindResult> {
    const result: RewindResult = { filesChanged: [], filesFailed: [] };
    const earlier = this.getReplaced();
    const olderBefore = this.olderReplaced;
    const replaced = new Map<string, FileBackup>();
    const changing: Array<readonly [string, FileBackup]> = [];
    const tryWith = async (file: string, task: () => Promise<unknown>) => {
      try {
        await task();
      } catch (error) {
        log.error(`FileHistory: Could not restore ${file}: ${error}`);
        result.filesFailed.push(file);
      }
    };
    this.restoreCount++;
    for (const [file, backup] of files) {
      await tryWith(file, async () => {
        if (backup.failed) result.filesFailed.push(file);
        else if (await this.differs(file, backup)) {
          await this.assertPlaceIsSame(file);
          // The user may have written into it since.
          const copy = await keepReplaced(file, this.restoreCount, this.sessionId);
          replaced.set(file, createReplaced(copy));
          changing.push([file, backup]);
        }
      });
    }
    if (replaced.size === 0) return result;
    // Who goes back in several steps wants to return to where he began: only there is what he has written.
    const left = isUndo ? [] : [...earlier.copies].filter(([file]) => this.isAsRewound(file));
    const now = { time: Date.now(), copies: replaced };
    const kept = {
      time: left.length > 0 ? earlier.time : now.time,
      copies: new Map([...replaced, ...left]),
    };
    const states = left.map(([file]) => [file, this.statesAfterRewind[file] ?? '']);
    // The agent may have changed a file since the last restore, but what that has replaced stands nowhere else.
    const leftBehind = [now, earlier].map(set =>
      filterCopies(set, (copy, file) => kept.copies.get(file) !== copy),
    );
    this.olderReplaced = keepNewest([...leftBehind, ...olderBefore]);
    await this.recordReplaced(kept, Object.fromEntries(states));
    for (const [file, backup] of changing) {
      await tryWith(file, async () => {
        await this.assertPlaceIsSame(file);
        const isRestored = await this.restore(file, backup);
        result[isRestored ? 'filesChanged' : 'filesFailed'].push(file);
        if (!isUndo && isRestored) states.push([file, readFileState(file)]);
      });
    }
    if (isUndo) {
      // Their texts are still to be brought back.
      for (const [file, backup] of files) {
        if (result.filesFailed.includes(file)) kept.copies.set(file, backup);
      }
      const broughtBack = new Set(files.map(([, backup]) => backup));
      this.olderReplaced = keepNewest(
        this.olderReplaced.map(set => filterCopies(set, copy => !broughtBack.has(copy))),
      );
    }
    await this.recordReplaced(kept, Object.fromEntries(states));
    const listCopies = (sets: readonly ReplacedCopies[]) =>
      sets.flatMap(({ copies }) => [...copies.values()]);
    const needed = new Set(listCopies([kept, ...this.olderReplaced]));
    const given = [...listCopies([earlier, ...olderBefore]), ...replaced.values()];
    const unneeded = given.filter(copy => !needed.has(copy));
    await this.removeBackups(unneeded.map(({ backupFileName }) => backupFileName));
    return result;
  }

  private isAsRewound(file: string): boolean {
    return this.statesAfterRewind[file] === readFileState(file);
  }

  private getReplaced(): ReplacedCopies {
    if (!this.replaced) {
      const record = readReplacedFiles(this.sessionId) ?? { count: 0, copies: {} };
      this.restoreCount = record.count;
      this.statesAfterRewind = record.states ?? {};
      const read = ({ time = 0, copies }: ReplacedSet) => {
        // Whoever can write the record must not reach further than the project by it.
        const own = Object.entries(copies).filter(([file]) => this.isInProject(file));
        return { time, copies: new Map(own.map(([file, copy]) => [file, createReplaced(copy)])) };
      };
      this.replaced = read(record);
      this.olderReplaced = keepNewest((record.older ?? []).map(read));
    }
    return this.replaced;
  }

  /** Also before the first file changes, because the program may be ended in the middle. */
  private async recordReplaced(
    replaced: ReplacedCopies,
    states: Record<string, string>,
  ): Promise<void> {
    this.replaced = replaced;
    this.statesAfterRewind = states;
    const toSet = ({ time, copies }: ReplacedCopies): ReplacedSet => {
      const names = [...copies].map(([file, { backupFileName }]) => [file, backupFileName]);
      return { time, copies: Object.fromEntries(names) };
    };
    await writeReplacedFiles(this.sessionId, {
      ...toSet(replaced),
      count: this.restoreCount,
      states,
      older: this.olderReplaced.map(toSet),
    }).catch((error: unknown) => log.error('FileHistory: No record of replaced files:', error));
  }

  private isInProject(file: string): boolean {
    return isSubpath(this.workingDirectory, file);
  }

  private async findChangedOutside(
    files: ReadonlyArray<readonly [string, FileBackup]>,
  ): Promise<string[]> {
    const changed: string[] = [];
    for (const [file, backup] of files) {
      if (this.isInProject(file) || backup.failed) continue;
      if (await this.differs(file, backup)) changed.push(file);
    }
    return changed;
  }

  /** A folder on the way may have become a link since, and the file behind it is another one. */
  private async assertPlaceIsSame(file: string): Promise<void> {
    const folder = dirname(file);
    const [real, root] = await Promise.all([
      realpathNearestExistingAsync(folder),
      realpathNearestExistingAsync(this.workingDirectory),
    ]);
    const expected = this.isInProject(file)
      ? join(root, relative(this.workingDirectory, folder))
      : folder;
    if (real !== expected) throw new Error(`${folder} leads to ${real} by now`);
  }

  /** Files first touched later were until then as in the first backup made after the snapshot. */
  private getStateAt(target: FileHistorySnapshot): Map<string, FileBackup> {
    const end = this.snapshots.indexOf(target) + 1;
    const state = collectBackups(this.snapshots.slice(0, end));
    for (const [file, backup] of collectBackups(this.snapshots.slice(end).reverse())) {
      if (!state.has(file)) state.set(file, backup);
    }
    return new Map(
      [...state].map(([file, backup]) => [expandFilePath(file, this.workingDirectory), backup]),
    );
  }

  /** Writing through a link changes its target, and one file may be reached in several ways. */
  private findRealFile(filePath: string): string {
    const file = realpathNearestExisting(expandFilePath(filePath, this.workingDirectory));
    const folder = realpathNearestExisting(this.workingDirectory);
    return expandFilePath(maybeShortenFilePath(file, folder), this.workingDirectory);
  }

  /** Hard links are names of one file, whose first state must not be followed by a later one. */
  private async hasBackupByOtherName(file: string): Promise<boolean> {
    const own = readExactStatus(file);
    if (!own || own.nlink < 2n || !hasVerifiableInode(own.ino)) return false;
    for (const [name, backup] of collectBackups(this.snapshots)) {
      if (!isGood(backup) || backup.backupFileName === null) continue;
      const path = expandFilePath(name, this.workingDirectory);
      const other = await stat(path, { bigint: true }).catch(() => undefined);
      if (other && statsMatchValidatedIdentity(other, own)) return true;
    }
    return false;
  }

  private async differs(file: string, { backupFileName }: FileBackup): Promise<boolean> {
    if (backupFileName === null) return readEntryStatus(file) !== undefined;
    return checkOriginFileChanged(file, backupFileName, this.sessionId);
  }

  private async restore(file: string, { backupFileName }: FileBackup): Promise<boolean> {
    if (backupFileName !== null) {
      // A link that came later may lead to a file which the agent has never changed.
      const keepsLinks = this.linkedFiles.has(identify(file));
      return restoreBackup(file, backupFileName, this.sessionId, keepsLinks);
    }
    await rm(file);
    return true;
  }

  /** The latest backup serves again as long as the file is the same. */
  private async backUpForSnapshot(trackingPath: string, latest: FileBackup): Promise<FileBackup> {
    const file = expandFilePath(trackingPath, this.workingDirectory);
    try {
      if (isGood(latest) && !(await this.hasChanged(file, latest))) return latest;
      return await createBackup(file, this.takeVersion(file), this.sessionId);
    } catch (error) {
      log.error(`FileHistory: Could not back up ${file}: ${error}`);
      return createFailedBackup(this.takeVersion(file));
    }
  }

  private takeVersion(file: string): number {
    const trackingPath = maybeShortenFilePath(file, this.workingDirectory);
    const recorded = getMaxVersion(this.snapshots, trackingPath);
    const version = Math.max(recorded, this.versions.get(file) ?? 0) + 1;
    this.versions.set(file, version);
    return version;
  }

  /** Looks at every tracked file before each prompt, so it reads only those that were touched since. */
  private async hasChanged(file: string, backup: FileBackup): Promise<boolean> {
    const status = await stat(file, { bigint: true }).catch(() => undefined);
    if (!status) return this.differs(file, backup);
    const { dev, ino, size, mode, mtimeNs, ctimeNs } = status;
    const state = [backup.backupFileName, dev, ino, size, mode, mtimeNs, ctimeNs].join(' ');
    if (this.knownStates.get(file) === state) return false;
    const isOther = await this.differs(file, backup);
    // Of two changes within one tick of the file system's clock, the second one can't be seen.
    const isSettled = Date.now() - Number(status.ctimeMs) > SETTLED_MS;
    if (!isOther && isSettled) this.knownStates.set(file, state);
    return isOther;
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

  private async removeOldest(): Promise<void> {
    const [oldest, next] = this.snapshots;
    if (!oldest || !next || this.snapshots.length <= MAX_SNAPSHOTS) return;
    this.snapshots.shift();
    takeOverBackups(next, oldest);
    await this.cleanupOrphanedBackups([oldest]);
  }

  private async recordSnapshotUpdate(snapshot: FileHistorySnapshot): Promise<void> {
    try {
      await this.onSnapshot(snapshot);
    } catch (error) {
      log.error('FileHistory: A snapshot could not be recorded: ', error);
    }
  }

  private async hasBackup(name: string): Promise<boolean> {
    try {
      return readFileStatus(resolveBackupPath(name, this.sessionId)) !== undefined;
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

function identify(file: string): string {
  const status = readExactStatus(file);
  return `${status?.dev}:${status?.ino}`;
}

/** What one restore has replaced. */
export interface ReplacedCopies {
  /** When it took place, in milliseconds. */
  time: number;
  /** By the paths of the files. */
  copies: Map<string, FileBackup>;
}

function filterCopies(
  { time, copies }: ReplacedCopies,
  isMeant: (copy: FileBackup, file: string) => boolean,
): ReplacedCopies {
  return { time, copies: new Map([...copies].filter(([file, copy]) => isMeant(copy, file))) };
}

function keepNewest(sets: readonly ReplacedCopies[]): ReplacedCopies[] {
  return sets.filter(({ copies }) => copies.size > 0).slice(0, MAX_OLDER_RESTORES);
}

const MAX_OLDER_RESTORES = 10;

function createReplaced(backupFileName: string | null): FileBackup {
  return { backupFileName, version: 0, backupTime: new Date() };
}

function createFailedBackup(version: number): FileBackup {
  return { backupFileName: null, version, backupTime: new Date(), failed: true };
}

function isGood(backup: FileBackup | undefined): backup is FileBackup {
  return backup !== undefined && !backup.failed;
}

function getBackupNames(snapshots: readonly FileHistorySnapshot[]): Set<string> {
  const backups = snapshots.flatMap(snapshot => [...snapshot.trackedFileBackups.values()]);
  return new Set(backups.map(backup => backup.backupFileName).filter(name => name !== null));
}

/** Some file systems count in steps of two seconds. */
const SETTLED_MS = 2_500;
const log = createDebugLogger('FILE_HISTORY');
