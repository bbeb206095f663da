import { lstatSync, readFileSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { type AcquiredLease, acquireLease, type LeaseOptions } from './acquireLease.ts';
import { removeLock, sealLock } from './handOver.ts';
import { flushLockDirectory, inspectExactRecord } from './lockFiles.ts';
import {
  appendToTranscript,
  captureTranscriptSnapshot,
  getDigest,
  getTranscriptRelativePath,
  getTranscriptState,
  sameTranscriptState,
  type TranscriptSnapshot,
  type TranscriptState,
} from './transcriptProof.ts';
import { getTransitionClaimPath, releaseTransitionClaim } from './transitionClaim.ts';
import {
  createUnavailableError,
  orUnavailable,
  SessionTranscriptChangedError,
  SessionWriterLostError,
  SessionWriterUnavailableError,
} from './writerErrors.ts';

const logger = createDebugLogger('SESSION_WRITER');

/**
 * The right to write the transcript of one session. Before each use it proves that the lock is still
 * its own and that no other program has touched the transcript.
 */
export class SessionWriterLease {
  readonly sessionId: string;
  private readonly runtimeBaseDir: string;
  private readonly acquired: AcquiredLease;
  private readonly recordText: string;
  private readonly snapshot: TranscriptSnapshot;
  private transcriptPath: string;

  private lastOperation: Promise<unknown> = Promise.resolve();
  private terminalOperation: 'release' | 'seal' | undefined;
  private terminalResult: Promise<void> | undefined;
  private released = false;
  private releaseDurabilityPending = false;

  private constructor(options: LeaseOptions, acquired: AcquiredLease) {
    this.sessionId = options.sessionId;
    this.runtimeBaseDir = options.runtimeBaseDir;
    this.acquired = acquired;
    this.recordText = JSON.stringify(acquired.record);
    this.snapshot = acquired.snapshot;
    this.transcriptPath = resolve(options.transcriptPath);
  }

  static async acquire(options: LeaseOptions): Promise<SessionWriterLease> {
    const lease = new SessionWriterLease(options, await acquireLease(options));
    try {
      // A record after a torn line would be lost with it.
      if (lease.snapshot.isLineOpen) await lease.append('');
      return lease;
    } catch (error) {
      await lease.release().catch(failure => logger.warn('A lock was left behind:', failure));
      throw error;
    }
  }

  /** True once the lock is free for others. */
  get isReleased(): boolean {
    return this.released;
  }

  /** True while a power cut could bring the lock back. */
  get isReleaseDurabilityPending(): boolean {
    return this.releaseDurabilityPending;
  }

  /** Appends one record and has it on the disk when the promise resolves. */
  appendJsonLine(record: object): Promise<void> {
    return this.appendSerialized(JSON.stringify(record));
  }

  /** The same for a record that was made text when it was built, because its parts may change. */
  appendSerialized(json: string): Promise<void> {
    return this.append(`${json}\n`);
  }

  assertOwnedAndUnchanged(): Promise<void> {
    return this.runExclusively(() =>
      retryWhileUnavailable(() => this.assertOwnedAndUnchangedOnce()),
    );
  }

  /** For the time in which the session's files are being deleted. */
  assertCleanupOwned(): void {
    if (this.released) throw new SessionWriterLostError();
    const { lockIdentity, lockPath } = this.acquired;
    if (!lockIdentity) throw new SessionWriterUnavailableError();
    try {
      const { dev, ino } = lstatSync(lockPath, { bigint: true });
      const isSameFile = dev === lockIdentity.dev && ino === lockIdentity.ino;
      // A new file often gets the number of the one that was just deleted.
      if (isSameFile && readFileSync(lockPath, 'utf8') === this.recordText) return;
    } catch (error) {
      if (!hasErrorCode(error, 'ENOENT')) throw createUnavailableError(error);
    }
    throw new SessionWriterLostError();
  }

  /** After the session's files were moved: goes on at the new path, if the same content is there. */
  adoptMovedTranscript(newPath: string): Promise<void> {
    return this.runExclusively(async () => {
      getTranscriptRelativePath(this.runtimeBaseDir, newPath);
      await this.assertOwned();
      const current = await getTranscriptState(newPath);
      if (isSameFile(this.snapshot.state, current)) this.snapshot.state = current;
      else await this.adoptSameContent(newPath, current);
      this.transcriptPath = resolve(newPath);
    });
  }

  /** Ends the lease and leaves a proof of the transcript, which the next writer has to find as it is. */
  sealForHandoff(): Promise<void> {
    if (this.terminalOperation === 'release') return this.release();
    this.terminalOperation = 'seal';
    return this.finish(async () => {
      await retryWhileUnavailable(() => this.assertOwnedAndUnchangedOnce());
      const { state } = this.snapshot;
      await sealLock(this.acquired.lockPath, this.acquired.record, {
        relative_path: getTranscriptRelativePath(this.runtimeBaseDir, this.transcriptPath),
        exists: state.exists,
        byte_length: state.byteLength,
        sha256: getDigest(this.snapshot),
      });
    });
  }

  /** Ends the lease. After a failure that may pass, another call tries again. */
  release(): Promise<void> {
    if (this.terminalOperation === 'seal') return this.sealForHandoff();
    this.terminalOperation = 'release';
    return this.finish(async () => {
      await retryWhileUnavailable(() => this.assertOwned());
      await removeLock(this.acquired.lockPath, this.acquired.record);
    });
  }

  /** Everybody who asks for the end gets the same one, unless it failed and may still succeed. */
  private finish(giveUpLock: () => Promise<void>): Promise<void> {
    if (this.terminalResult) return this.terminalResult;
    const result = this.runExclusively(() =>
      orUnavailable(async () => {
        const { lockPath } = this.acquired;
        if (!this.released) {
          await giveUpLock();
          this.released = true;
          this.releaseDurabilityPending = true;
        }
        await releaseTransitionClaim(getTransitionClaimPath(lockPath), this.recordText);
        await flushLockDirectory(dirname(lockPath));
        this.releaseDurabilityPending = false;
      }),
    );
    this.terminalResult = result;
    result.catch(error => {
      if (error instanceof SessionWriterLostError || this.terminalResult !== result) return;
      this.terminalResult = undefined;
    });
    return result;
  }

  private async append(text: string): Promise<void> {
    if (this.terminalOperation) throw new SessionWriterLostError();
    await this.runExclusively(async () => {
      await retryWhileUnavailable(() => this.assertOwnedAndUnchangedOnce());
      await appendToTranscript(this.transcriptPath, this.snapshot, text);
    });
  }

  private async assertOwnedAndUnchangedOnce(): Promise<void> {
    const { state } = this.snapshot;
    // Every record waits for both looks. Of two failures, the lost lock counts.
    const [owned, transcript] = await Promise.allSettled([
      this.assertOwned(),
      getTranscriptState(this.transcriptPath, state),
    ]);
    if (owned.status === 'rejected') throw owned.reason;
    if (transcript.status === 'rejected') throw transcript.reason;
    const current = transcript.value;
    if (sameTranscriptState(state, current)) {
      logger.debug('Session transcript verified path=fast');
      return;
    }
    // Only times differ: a backup program, or an editor that wrote as many bytes.
    await this.adoptSameContent(this.transcriptPath, state);
  }

  private async assertOwned(): Promise<void> {
    const found = inspectExactRecord(this.acquired.lockPath, this.recordText);
    if (found.state === 'unknown') throw createUnavailableError(found.cause);
    if (found.state !== 'exact') throw new SessionWriterLostError();
  }

  private async adoptSameContent(path: string, expected: TranscriptState): Promise<void> {
    const found = await captureTranscriptSnapshot(path, expected);
    const isSame =
      found.state.exists === this.snapshot.state.exists &&
      getDigest(found) === getDigest(this.snapshot);
    if (!isSame) throw new SessionTranscriptChangedError();
    this.snapshot.state = found.state;
  }

  private runExclusively<T>(operation: () => Promise<T>): Promise<T> {
    const result = this.lastOperation.then(operation);
    this.lastOperation = result.catch(() => {});
    return result;
  }
}

/** A full table of open files, or a scanner that holds the lock file, is over in a moment. */
async function retryWhileUnavailable(prove: () => Promise<void>): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await prove();
    } catch (error) {
      const mayPass = error instanceof SessionWriterUnavailableError && attempt < PROOF_ATTEMPTS;
      if (!mayPass) throw error;
      await sleep(PROOF_DELAY_MS);
    }
  }
}

const PROOF_ATTEMPTS = 3;
const PROOF_DELAY_MS = 50;

function isSameFile(before: TranscriptState, now: TranscriptState): boolean {
  if (!before.exists || !now.exists) return before.exists === now.exists;
  return (
    before.byteLength === now.byteLength &&
    before.fingerprint.dev === now.fingerprint.dev &&
    before.fingerprint.ino === now.fingerprint.ino &&
    before.fingerprint.mtimeMs === now.fingerprint.mtimeMs
  );
}
