import { randomBytes } from 'node:crypto';
import { dirname, join } from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { updateSymlink } from '@tarn-code/core/log/latestLogAlias';
import { redactLogCredentials } from '@tarn-code/core/log/logRedaction';
import { withTimeLimit } from '@tarn-code/core/utils/async/timeLimit';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { acquireFolderLease, type FolderLease } from '@tarn-code/core/utils/files/folderLease';
import type { DaemonLogSink, DaemonLogStatus } from './daemonLog.ts';
import {
  ACTIVE_LOG,
  appendToLog,
  ensureRealDirectory,
  readLogSize,
  rotateLog,
} from './daemonLogFiles.ts';
import { type DaemonLogPolicy, resolvePolicy } from './daemonLogPolicy.ts';
import { buildDaemonFileLogLine, capUtf8Record, type DaemonLogRecord } from './daemonLogRecord.ts';
import { cleanupFallbacks, openFallbackFamily, writeRecentFallback } from './fallbackFamilies.ts';

export interface DaemonLogFileOptions {
  /** The folder of all daemons; the one above it has a `latest` of its own, that of the session logs. */
  daemonDir?: string;
  policy?: Partial<DaemonLogPolicy>;
  /** Says something once to the person at the terminal. */
  warn: (message: string) => void;
}

/** Opens the log of this daemon. A daemon without one works just as well. */
export async function openDaemonLogFile(options: DaemonLogFileOptions): Promise<DaemonLogFile> {
  const log = new DaemonLogFile(options);
  await log.open();
  return log;
}

/**
 * Writes records in the order of the calls. Those that gather while the disk is busy go in one piece, and what
 * can't be written is counted and forgotten.
 */
export class DaemonLogFile implements DaemonLogSink {
  private readonly runId =
    `${new Date().toISOString().slice(0, 19).replace(/[-:]/g, '')}-${randomBytes(4).toString('hex')}`;
  private readonly daemonDir: string;
  private readonly policy: DaemonLogPolicy;
  private readonly warn: (message: string) => void;
  private readonly issues: string[] = [];
  private mode: 'active' | 'fallback' = 'active';
  private folder: string;
  private lease: FolderLease | undefined;
  private size = 0;
  private pending: string[] = [];
  private pendingBytes = 0;
  private writing: Promise<void> | undefined;
  private closing: Promise<void> | undefined;
  private written = 0;
  private lost = 0;

  constructor({ daemonDir, policy, warn }: DaemonLogFileOptions) {
    this.daemonDir = daemonDir ?? join(Storage.getGlobalDebugDir(), 'daemon');
    this.folder = this.daemonDir;
    this.policy = resolvePolicy(policy);
    this.warn = warn;
  }

  async open(): Promise<void> {
    try {
      await ensureRealDirectory(this.daemonDir, () => true);
      await this.takeFolder();
      this.size = await readLogSize(this.path);
      void cleanupFallbacks(this.daemonDir).catch(error => this.noteIssue(error));
    } catch (error) {
      this.noteIssue(error);
    }
  }

  write(record: DaemonLogRecord): void {
    if (this.closing) return;
    const line = capUtf8Record(
      buildDaemonFileLogLine(record, this.runId, process.pid),
      this.policy.maxRecordBytes,
    );
    if (this.pendingBytes + line.length > this.policy.maxPendingBytes) {
      this.lost++;
      return;
    }
    this.pending.push(line);
    this.pendingBytes += line.length;
    this.writing ??= this.writePending();
  }

  getStatus(): DaemonLogStatus {
    const { runId, mode, path, issues, written, lost } = this;
    return { runId, mode, path, issues, writtenRecords: written, lostRecords: lost };
  }

  /** Done when all that was told so far has reached the file. */
  async flush(): Promise<void> {
    while (this.writing) await this.writing;
  }

  /** Waits for the disk only so long. The lease goes when the last record is written. */
  close(): Promise<void> {
    this.closing ??= this.finish();
    return this.closing;
  }

  private get path(): string {
    return join(this.folder, ACTIVE_LOG);
  }

  private async finish(): Promise<void> {
    const budgetMs = this.policy.closeDrainBudgetMs;
    const makeError = () => new Error(`the disk took longer than ${budgetMs} ms`);
    const written = this.flush().then(() => {
      if (this.mode === 'fallback') writeRecentFallback(this.daemonDir, this.folder);
      this.lease?.release();
    });
    await withTimeLimit(written, budgetMs, makeError).catch(error =>
      this.warn(`the log could not be closed: ${getErrorMessage(error)}`),
    );
  }

  /** The usual file, or one for this run alone while another daemon has that. */
  private async takeFolder(): Promise<void> {
    const { lockStaleMs: staleMs, lockUpdateMs: updateMs } = this.policy;
    try {
      this.lease = await acquireFolderLease(this.daemonDir, {
        lockPath: join(this.daemonDir, '.daemon.lock'),
        staleMs,
        updateMs,
      });
      this.mode = 'active';
      this.folder = this.daemonDir;
      await updateSymlink(join(this.daemonDir, 'latest'), this.path, { fallbackCopy: false });
    } catch {
      const family = await openFallbackFamily(this.daemonDir, this.runId);
      this.lease = family.lease;
      this.mode = 'fallback';
      this.folder = family.familyDir;
    }
  }

  private async writePending(): Promise<void> {
    // What is told in one go is written in one piece.
    await Promise.resolve();
    while (this.pending.length > 0) {
      const records = this.takeBatch();
      try {
        await this.writeBatch(records.map(redactLogCredentials).join(''));
        this.written += records.length;
      } catch (error) {
        this.lost += records.length;
        this.noteIssue(error);
      }
    }
    this.writing = undefined;
  }

  /** As many as the file still takes, and at least one. */
  private takeBatch(): string[] {
    const room = Math.min(this.policy.maxBytes - this.size, MAX_BATCH);
    let count = 0;
    let bytes = 0;
    for (const line of this.pending) {
      if (count > 0 && bytes + line.length > room) break;
      bytes += line.length;
      count++;
    }
    this.pendingBytes -= bytes;
    return this.pending.splice(0, count);
  }

  private async writeBatch(text: string): Promise<void> {
    if (!this.lease || this.lease.compromised) await this.takeFolder();
    const mayMutate = () => this.lease?.compromised === false;
    if (this.size > 0 && this.size + Buffer.byteLength(text) > this.policy.maxBytes) {
      // When the folder was removed, there is nothing to put away.
      await rotateLog(this.folder, this.policy.maxArchives, mayMutate).catch(() => {});
    }
    await ensureRealDirectory(dirname(this.path), mayMutate);
    this.size = await appendToLog(this.path, text);
  }

  private noteIssue(error: unknown): void {
    const message = getErrorMessage(error);
    if (this.issues.length === 0) {
      this.warn(`the log can't be written, and the daemon goes on without: ${message}`);
    }
    if (this.issues.length < MAX_ISSUES && !this.issues.includes(message)) {
      this.issues.push(message);
    }
  }
}

const MAX_BATCH = 1024 * 1024;
const MAX_ISSUES = 10;
