import { closeSync, mkdirSync, openSync } from 'node:fs';
import { dirname } from 'node:path';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage, hasErrorCode } from '../../utils/errors/errors.ts';
import { writeSerializedLine } from '../../utils/files/jsonl.ts';
import type { SessionWriterLease } from '../lock/sessionWriterLease.ts';
import {
  SessionTranscriptChangedError,
  type SessionWriterError,
  SessionWriterLostError,
  SessionWriterUnavailableError,
} from '../lock/writerErrors.ts';

export type RecorderState = 'inactive' | 'active' | 'integrity_failed' | 'closed';

export interface WriteQueueOptions {
  getSessionId(): string;
  getTranscriptPath(): string;
  isLeaseRequired: boolean;
  mayGoOnUnsaved?: boolean | undefined;
  /** Told of the first failure. Nothing is written after it, until `goOn` is called. */
  onFailure(failure: unknown): void;
}

interface RecordBatch {
  lines: string[];
  callbacks: Array<() => void>;
  written: Promise<void>;
}

/**
 * The disk side of a recorder. All that touches the transcript happens here, one after the other, and
 * under the writer's lease if there is one.
 */
export class WriteQueue {
  state: RecorderState;
  private readonly options: WriteQueueOptions;
  private lease: SessionWriterLease | undefined;
  private getLease: (() => Promise<SessionWriterLease>) | undefined;
  private acceptingWrites: boolean;
  private isStopped = false;
  private writeFailure: { error: unknown } | undefined;
  private integrityFailure: SessionWriterError | undefined;
  private operationTail: Promise<unknown> = Promise.resolve();
  private createdPath: string | undefined;
  private closePromise: Promise<void> | undefined;
  private isHandoff = false;
  /** Records that wait for their turn, as long as nothing else waits behind them. */
  private nextRecords: RecordBatch | undefined;

  constructor(options: WriteQueueOptions) {
    this.options = options;
    this.acceptingWrites = !options.isLeaseRequired;
    this.state = options.isLeaseRequired ? 'inactive' : 'active';
  }

  activate(lease: SessionWriterLease): void {
    const isOwn = lease.sessionId === this.options.getSessionId();
    if (!this.options.isLeaseRequired || this.state !== 'inactive' || !isOwn) {
      throw new SessionWriterUnavailableError();
    }
    this.lease = lease;
    this.state = 'active';
    this.acceptingWrites = true;
  }

  /** Begins without the right to write, which `hasLeaseByNow` asks for again. */
  postpone(error: unknown, getLease: () => Promise<SessionWriterLease>): void {
    this.state = 'active';
    this.writeFailure = { error };
    this.getLease = getLease;
  }

  canWrite(): boolean {
    return this.acceptingWrites && this.state === 'active';
  }

  assertCanWrite(): void {
    this.assertNoFailure();
    if (!this.canWrite()) throw new SessionWriterUnavailableError();
  }

  /** Whether writing has ended for a reason that may pass, such as a full disk. */
  mayGoOnLater(): boolean {
    const isOver = this.isStopped || this.closePromise !== undefined || this.state !== 'active';
    return !isOver && this.writeFailure !== undefined && !this.integrityFailure;
  }

  /** Whether there is the right to write by now. */
  async hasLeaseByNow(): Promise<boolean> {
    const { getLease } = this;
    if (!getLease) return true;
    if (!this.mayGoOnLater()) return false;
    try {
      // Queued, so that the end of the session waits for the lease and releases it.
      await this.enqueue(async () => {
        this.lease = await getLease();
        this.getLease = undefined;
      });
      return true;
    } catch (error) {
      logger.debug('The session still can not be recorded:', error);
      return false;
    }
  }

  /** Tries once more. What was not written has to come again. */
  goOn(): void {
    if (!this.mayGoOnLater()) return;
    this.writeFailure = undefined;
    this.acceptingWrites = true;
  }

  hasFailedWith(error: unknown): boolean {
    return this.writeFailure?.error === error || this.integrityFailure === error;
  }

  /** Makes the file, without which no record may count as written. A lease makes its own. */
  ensureFile(): void {
    if (this.options.isLeaseRequired) return;
    const path = this.options.getTranscriptPath();
    if (path === this.createdPath) return;
    try {
      mkdirSync(dirname(path), { recursive: true });
      closeSync(openSync(path, 'wx', 0o600));
    } catch (error) {
      if (!hasErrorCode(error, 'EEXIST')) {
        throw new Error(
          `Failed to create conversation file at ${path}: ${getErrorMessage(error)}`,
          { cause: error },
        );
      }
    }
    this.createdPath = path;
  }

  /**
   * Appends one record, in one go with those that came while the disk was busy: proving that the file
   * is still ours takes longer than writing. `onWritten` runs before anything that was queued later.
   */
  write(json: string, onWritten: () => void): Promise<void> {
    const waiting = this.nextRecords;
    if (waiting) {
      waiting.lines.push(json);
      waiting.callbacks.push(onWritten);
      return waiting.written;
    }
    const lines = [json];
    const callbacks = [onWritten];
    const written = this.enqueue(async () => {
      if (this.nextRecords?.lines === lines) this.nextRecords = undefined;
      this.assertNoFailure();
      const text = lines.join('\n');
      try {
        if (this.lease) await this.lease.appendSerialized(text);
        else if (this.options.isLeaseRequired) throw new SessionWriterUnavailableError();
        else await writeSerializedLine(this.options.getTranscriptPath(), `${text}\n`);
      } catch (error) {
        throw this.fail(error, 'append');
      }
      for (const callback of callbacks) callback();
    });
    this.nextRecords = { lines, callbacks, written };
    return written;
  }

  /** Runs an operation while nothing is written and the transcript is certainly this writer's. */
  runWithBarrier<Result>(operation: () => Promise<Result>): Promise<Result> {
    return this.runOwned(async () => {
      const result = await operation();
      await this.proveOwnership();
      return result;
    });
  }

  private async runOwned<Result>(operation: () => Promise<Result>): Promise<Result> {
    this.assertCanWrite();
    return this.enqueue(async () => {
      this.assertNoFailure();
      try {
        await this.proveOwnership();
        return await operation();
      } catch (error) {
        throw isIntegrityFailure(error) ? this.fail(error, 'read_barrier') : error;
      }
    });
  }

  async assertCanStartTurn(): Promise<void> {
    try {
      await this.runOwned(async () => {});
    } catch (error) {
      if (this.integrityFailure) throw this.integrityFailure;
      if (!this.writeFailure) throw error;
      if (this.options.mayGoOnUnsaved) return;
      throw new SessionWriterUnavailableError(undefined, { cause: this.writeFailure.error });
    }
  }

  /** Done when all that was queued is settled. Fails if anything ever failed. */
  async flush(): Promise<void> {
    await this.operationTail;
    this.assertNoFailure();
  }

  /**
   * Writes nothing while the file is being moved. Once it is at its new place, `move` calls `adopt`,
   * which fails when something else is there.
   */
  moveTranscript(
    move: (adopt: (newPath: string) => Promise<void>) => Promise<void>,
  ): Promise<void> {
    return this.enqueue(() => move(async path => this.lease?.adoptMovedTranscript(path)));
  }

  /** What is queued is still written, and nothing more. */
  stop(): void {
    this.isStopped = true;
    this.acceptingWrites = false;
  }

  /** A hand-over can be asked for as long as the last records are being written. */
  beginClose({ handoff = false }: { handoff?: boolean } = {}): void {
    if (handoff) this.isHandoff = true;
  }

  /** Everybody gets the same end, unless it failed and may still succeed. */
  close(options?: { handoff?: boolean }): Promise<void> {
    this.beginClose(options);
    if (this.closePromise) return this.closePromise;
    if (this.state === 'closed') return Promise.resolve();
    const run = this.closeOnce();
    this.closePromise = run;
    run.catch(() => {
      const mayRetry = this.state === 'integrity_failed' && this.lease !== undefined;
      if (mayRetry && this.closePromise === run) this.closePromise = undefined;
    });
    return run;
  }

  private async closeOnce(): Promise<void> {
    this.acceptingWrites = false;
    await this.operationTail;
    if (this.getLease) {
      // Nothing of the session was ever on the disk, which the user was told at its start.
      this.markClosed();
      return;
    }
    let flushFailure: { error: unknown } | undefined;
    try {
      await this.flush();
    } catch (error) {
      flushFailure = { error };
      if (this.isHandoff) {
        // A successor must not take what is incomplete for the whole.
        this.state = 'integrity_failed';
        throw error;
      }
    }
    const { lease } = this;
    try {
      await (this.isHandoff ? lease?.sealForHandoff() : lease?.release());
    } catch (error) {
      const isGone = lease?.isReleased && !lease.isReleaseDurabilityPending;
      if (isGone || error instanceof SessionWriterLostError) this.markClosed();
      else this.state = 'integrity_failed';
      throw error;
    }
    this.markClosed();
    if (flushFailure) throw flushFailure.error;
  }

  private markClosed(): void {
    this.lease = undefined;
    this.state = 'closed';
  }

  private async proveOwnership(): Promise<void> {
    if (this.lease) await this.lease.assertOwnedAndUnchanged();
    else if (this.options.isLeaseRequired) throw new SessionWriterUnavailableError();
  }

  private assertNoFailure(): void {
    if (this.integrityFailure) throw this.integrityFailure;
    if (this.writeFailure) throw this.writeFailure.error;
  }

  /** Ends writing, and gives what everybody is told from now on. */
  private fail(error: unknown, operation: 'append' | 'read_barrier'): unknown {
    this.acceptingWrites = false;
    if (!this.integrityFailure && isIntegrityFailure(error)) {
      this.integrityFailure = error;
      this.state = 'integrity_failed';
      logger.error(
        `Session writer failure sessionId=${this.options.getSessionId()} operation=${operation} errorKind=${error.errorKind}`,
      );
    }
    if (!this.writeFailure) {
      this.writeFailure = { error };
      this.options.onFailure(error);
    }
    return this.integrityFailure ?? this.writeFailure.error;
  }

  private enqueue<Result>(operation: () => Promise<Result>): Promise<Result> {
    // What is written from now on comes behind this operation.
    this.nextRecords = undefined;
    const result = this.operationTail.then(operation);
    this.operationTail = result.catch(() => {});
    return result;
  }
}

function isIntegrityFailure(error: unknown): error is SessionWriterError {
  return (
    error instanceof SessionWriterLostError ||
    error instanceof SessionTranscriptChangedError ||
    error instanceof SessionWriterUnavailableError
  );
}

const logger = createDebugLogger('CHAT_RECORDING');
