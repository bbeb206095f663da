// What the users of a project have typed, over all its sessions, for the prompt to offer it again. And
// conversations that were saved under a name.
import { mkdir, readFile, rename, rm, stat } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import type { Storage } from '../config/storage/storage.ts';
import type { Content } from '../engine/content/contentTypes.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import { hasErrorCode } from '../utils/errors/errors.ts';
import { atomicWriteFile } from '../utils/files/atomicWrite.ts';
import { withFileLock } from '../utils/files/fileLock.ts';
import { readMember } from '../utils/json/members.ts';

/**
 * An entry is known by its session and its id together, as each session counts for itself. What
 * lacks one of these fields is skipped on reading and is gone from the file with the next write.
 */
export interface LogEntry {
  sessionId: string;
  /** Counts the entries of its session, from 0. */
  messageId: number;
  /** "user" for what a user typed. */
  type: string;
  message: string;
  /**
   * ISO text in UTC, so comparing two as strings compares their times.
   */
  timestamp: string;
}

type LoggerStorage = Pick<Storage, 'getProjectTempDir' | 'getProjectTempCheckpointsDir'>;

/**
 * Keeps the log in memory for offering prompts, while the file stays the authority: each change
 * reads it again under a lock, applies itself and writes the whole list back. Entries of other
 * processes therefore show up here only after a change of its own. Logging and most checkpoint
 * methods need initialize to have succeeded first. Checkpoints are separate files and don't take
 * that lock.
 */
export class Logger {
  private sessionId: string;
  private readonly storage: LoggerStorage;
  private readonly logPath: string;
  /**
   * The log as this logger last read or wrote it.
   */
  private entries: LogEntry[] = [];
  private nextMessageId = 0;
  private isInitialized = false;
  /**
   * The one entry that removeLastUserMessage may take out, with the id it has in the file.
   */
  private lastUserEntry: LogEntry | undefined;
  /**
   * The end of the queue of changes. It never rejects, so the next change can simply be chained to
   * it.
   */
  private lastWrite: Promise<unknown> = Promise.resolve();

  constructor(sessionId: string, storage: LoggerStorage) {
    this.sessionId = sessionId;
    this.storage = storage;
    // One file for all sessions of the project, so setSession goes on with the same one.
    this.logPath = join(storage.getProjectTempDir(), 'prompt-log.json');
  }

  /** Can be called again after a failure, which is only logged. */
  async initialize(): Promise<void> {
    if (this.isInitialized) return;
    try {
      await mkdir(this.storage.getProjectTempDir(), { recursive: true, mode: 0o700 });
      this.entries = await withFileLock(this.logPath, async () => {
        const entries = await this.readLog();
        // The file is missing on the first run, and also when readLog has just put a damaged one
        // aside. Either way an empty list takes its place.
        if (!(await isThere(this.logPath))) await this.writeLog(entries);
        return entries;
      });
      this.nextMessageId = this.getNextMessageId(this.entries);
      // Set only when all went well, which is what lets a later call try again.
      this.isInitialized = true;
    } catch (error) {
      logger.error('Failed to initialize logger:', error);
    }
  }

  /** For a window that goes on with another session. */
  setSession(sessionId: string): void {
    this.sessionId = sessionId;
    // Counts for the session set just above, so the order of these two lines matters.
    this.nextMessageId = this.getNextMessageId(this.entries);
    this.lastUserEntry = undefined;
  }

  /** Of all sessions, the newest first. */
  async getPreviousUserMessages(): Promise<string[]> {
    // The filter makes a new array, so sorting it leaves the order of the entries in memory alone.
    // That order decides which ones are cut off first.
    return this.entries
      .filter(({ type }) => type === 'user')
      .sort((a, b) => (a.timestamp < b.timestamp ? 1 : a.timestamp > b.timestamp ? -1 : 0))
      .map(({ message }) => message);
  }

  /** Never fails: a message that can't be logged is only not offered again. */
  async logMessage(type: string, message: string): Promise<void> {
    if (!this.isInitialized || !this.sessionId) {
      logger.debug('Logger not initialized or session ID missing. Cannot log message.');
      return;
    }
    const { sessionId } = this;
    const built = { sessionId, messageId: this.nextMessageId, type, message };
    const entry: LogEntry = { ...built, timestamp: new Date().toISOString() };
    try {
      await this.changeLog(entries => {
        // Counted from what the file holds now, since another process may have added entries:
        // after the ids 0, 5 and 1 comes 6.
        entry.messageId = this.getNextMessageId(entries);
        return [...entries, entry];
      });
      this.nextMessageId = entry.messageId + 1;
      if (type === 'user') this.lastUserEntry = entry;
    } catch (error) {
      logger.debug('A message could not be logged:', error);
      // Otherwise taking back this prompt would remove the one before it, which did reach the log.
      if (type === 'user') this.lastUserEntry = undefined;
    }
  }

  /** Takes back the last prompt of this session, because the user did. Never fails. */
  async removeLastUserMessage(): Promise<void> {
    const last = this.lastUserEntry;
    if (!last) return;
    // Cleared before the wait, so a second call can't take out anything more, even while the first
    // still runs.
    this.lastUserEntry = undefined;
    try {
      await this.changeLog(entries =>
        entries.filter(
          ({ sessionId, messageId }) =>
            sessionId !== last.sessionId || messageId !== last.messageId,
        ),
      );
    } catch (error) {
      logger.debug('A message could not be taken out of the log:', error);
    }
  }

  /** For a session that is deleted: what was typed in it is not offered again. */
  async forgetSession(sessionId: string): Promise<void> {
    // Without this check a change would create an empty log where there was none. It needs no
    // initialize, and unlike logMessage it passes a failure on to the caller.
    if (await isThere(this.logPath)) {
      await this.changeLog(entries => entries.filter(entry => entry.sessionId !== sessionId));
    }
  }

  // Checkpoints

  async saveCheckpoint(conversation: readonly Content[], tag: string): Promise<void> {
    if (!this.isInitialized) {
      logger.error(
        'Logger not initialized or checkpoint file path not set. Cannot save a checkpoint.',
      );
      return;
    }
    try {
      const path = this.getCurrentCheckpointPath(tag);
      // The folder for checkpoints is made with the first one that is saved, as initialize makes
      // only the one for the log.
      await mkdir(dirname(path), { recursive: true, mode: 0o700 });
      await atomicWriteFile(path, JSON.stringify(conversation, null, 2), { mode: 0o600 });
    } catch (error) {
      logger.error('Error writing to checkpoint file:', error);
    }
  }

  /** An empty list when there is none that could be used. */
  async loadCheckpoint(tag: string): Promise<Content[]> {
    if (!this.isInitialized) {
      logger.error(
        'Logger not initialized or checkpoint file path not set. Cannot load checkpoint.',
      );
      return [];
    }
    const path = await this.getCheckpointPath(tag);
    try {
      const conversation: unknown = JSON.parse(await readFile(path, 'utf8'));
      // Only the outer list is checked, not what it contains.
      if (Array.isArray(conversation)) return conversation;
      logger.warn(
        `Checkpoint file at ${path} is not a valid JSON array. Returning empty checkpoint.`,
      );
    } catch (error) {
      // A missing file is an ordinary answer and leaves no error in the log.
      if (!hasErrorCode(error, 'ENOENT')) {
        logger.error(`Failed to read or parse checkpoint file ${path}:`, error);
      }
    }
    return [];
  }

  /** Whether there was one. */
  async deleteCheckpoint(tag: string): Promise<boolean> {
    if (!this.isInitialized) {
      logger.error(
        'Logger not initialized or checkpoint file path not set. Cannot delete checkpoint.',
      );
      return false;
    }
    let isDeleted = false;
    // Both places are cleared. If only the present file went, the older one of the same tag would
    // be found from then on.
    for (const path of this.getCheckpointPaths(tag)) {
      try {
        await rm(path);
        isDeleted = true;
      } catch (error) {
        if (hasErrorCode(error, 'ENOENT')) continue;
        logger.error(`Failed to delete checkpoint file ${path}:`, error);
        // So false means that neither file was there, not that one could not be removed.
        throw error;
      }
    }
    return isDeleted;
  }

  async checkpointExists(tag: string): Promise<boolean> {
    if (!this.isInitialized) {
      // Returning false here would claim that there is no such checkpoint.
      throw new Error('Logger not initialized. Cannot check for checkpoint existence.');
    }
    // Stands in for the path in the error text when finding the path is what fails.
    let path = `path for tag "${tag}"`;
    try {
      path = await this.getCheckpointPath(tag);
      return await isThere(path);
    } catch (error) {
      logger.error(`Failed to check checkpoint existence for ${path}:`, error);
      throw error;
    }
  }

  private async getCheckpointPath(tag: string): Promise<string> {
    // The present place comes first, so a newly saved checkpoint wins over an older one of the
    // same tag. When neither exists, the caller gets the present path.
    for (const path of this.getCheckpointPaths(tag)) if (await isThere(path)) return path;
    return this.getCurrentCheckpointPath(tag);
  }

  /** The present place and, for tags that can't lead out of the folder, the older one. */
  private getCheckpointPaths(tag: string): string[] {
    const folder = resolve(this.storage.getProjectTempDir());
    const older = resolve(folder, `checkpoint-${tag}.json`);
    // The tag 'old' gives checkpoint-old.json directly in the folder and passes. For 'a/b' the
    // basename is 'b', so only the encoded place is used.
    const isSafe = tag !== '' && basename(tag) === tag && dirname(older) === folder;
    return [this.getCurrentCheckpointPath(tag), ...(isSafe ? [older] : [])];
  }

  private getCurrentCheckpointPath(tag: string): string {
    // Encoding makes any slash part of a single file name: 'a/b' becomes a%2Fb.json. Dots stay as
    // they are, but with the ending '..' is the plain name '...json'.
    return join(this.storage.getProjectTempCheckpointsDir(), `${encodeURIComponent(tag)}.json`);
  }

  // The file

  /** One change at a time, over all processes. */
  private async changeLog(change: (entries: LogEntry[]) => LogEntry[]): Promise<void> {
    // The queue orders the changes of this logger, the file lock those of different processes.
    const run = this.lastWrite.then(() =>
      withFileLock(this.logPath, async () => {
        // Read inside the lock, or an entry written meanwhile by another process would be lost.
        // The cut keeps the end of the list: with 10,000 entries and one more, the first is
        // dropped.
        const entries = change(await this.readLog()).slice(-MAX_ENTRIES);
        await this.writeLog(entries);
        // Only after the write, so a failed change leaves the memory as it was.
        this.entries = entries;
      }),
    );
    // The queue swallows the failure so that later changes still run, while the caller learns of
    // it from the line below.
    this.lastWrite = run.catch(() => {});
    await run;
  }

  private async writeLog(entries: readonly LogEntry[]): Promise<void> {
    await atomicWriteFile(this.logPath, JSON.stringify(entries), { mode: 0o600 });
  }

  /** A damaged file is put aside. Any other failure is the caller's, who must not write then. */
  private async readLog(): Promise<LogEntry[]> {
    let text: string;
    try {
      text = await readFile(this.logPath, 'utf8');
    } catch (error) {
      if (hasErrorCode(error, 'ENOENT')) return [];
      logger.debug(`Failed to read or parse log file ${this.logPath}:`, error);
      // An empty list here would let the caller write over a log that may be intact.
      throw error;
    }
    try {
      const entries: unknown = JSON.parse(text);
      if (Array.isArray(entries)) return entries.filter(isLogEntry);
      logger.debug(
        `Log file at ${this.logPath} is not a valid JSON array. Starting with empty logs.`,
      );
      // This handles its own failures. If it threw, the catch below would take the file for
      // invalid JSON.
      await this.backUpCorruptedLog('malformed_array');
    } catch {
      logger.debug(`Invalid JSON in log file ${this.logPath}. Backing up and starting fresh.`);
      await this.backUpCorruptedLog('invalid_json');
    }
    return [];
  }

  private async backUpCorruptedLog(reason: string): Promise<void> {
    // The time in the name keeps copies apart when a log is damaged more than once.
    const backupPath = `${this.logPath}.${reason}.${Date.now()}.bak`;
    try {
      await rename(this.logPath, backupPath);
      logger.debug(`Backed up corrupted log file to ${backupPath}`);
    } catch {
      // It is replaced, then.
    }
  }

  /**
   * One more than the highest id of the current session, or 0 when it has no entries. Since it
   * counts what is left, the id of a last entry that was taken back is given again.
   */
  private getNextMessageId(entries: readonly LogEntry[]): number {
    const own = entries.filter(({ sessionId }) => sessionId === this.sessionId);
    return own.reduce((next, { messageId }) => Math.max(next, messageId + 1), 0);
  }
}

/**
 * Counts the entries of all sessions together, so a busy session can push out those of a quiet
 * one.
 */
const MAX_ENTRIES = 10_000;

/**
 * The id must be a number because the next one is computed from it: with 'x' the maximum would be
 * NaN.
 */
function isLogEntry(value: unknown): value is LogEntry {
  const isText = (name: string) => typeof readMember(value, name) === 'string';
  return (
    ['sessionId', 'type', 'message', 'timestamp'].every(isText) &&
    typeof readMember(value, 'messageId') === 'number'
  );
}

/**
 * Only ENOENT counts as missing. Any other failure is thrown, so a file that can't be looked at is
 * not taken for one that isn't there.
 */
async function isThere(path: string): Promise<boolean> {
  try {
    await stat(path);
    return true;
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return false;
    throw error;
  }
}

const logger = createDebugLogger('MESSAGE_LOG');
