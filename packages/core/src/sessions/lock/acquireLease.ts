import { randomUUID } from 'node:crypto';
import { constants } from 'node:fs';
import { access, lstat, mkdir, rename, rm } from 'node:fs/promises';
import { hostname } from 'node:os';
import { dirname, resolve } from 'node:path';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage, hasErrorCode } from '../../utils/errors/errors.ts';
import { hasVerifiableInode } from '../../utils/files/fileIdentity.ts';
import { readPidNamespaceId } from '../../utils/process/processIdentity.ts';
import {
  acquireReclaimGuard,
  flushLockDirectory,
  getDeadOwnerId,
  getSessionLockPath,
  inspectExactRecord,
  inspectLock,
  installLockRecord,
  LOCK_ATTEMPTS,
  ReclaimGuardHeldError,
  removeExactRecord,
  restoreMovedLock,
} from './lockFiles.ts';
import {
  type ActiveLockRecord,
  LOCK_SCHEMA_VERSION,
  type ProcessKind,
  type SealedLockRecord,
} from './lockRecord.ts';
import { readProcessStartIdentity } from './ownerLiveness.ts';
import {
  assertSealedProofMatches,
  assertTranscriptFilesystemProvidesIdentity,
  captureTranscriptSnapshot,
  getDigest,
  getTranscriptRelativePath,
  openTranscriptForRead,
  type TranscriptProof,
  type TranscriptSink,
  type TranscriptSnapshot,
  validateOpenTranscriptProof,
} from './transcriptProof.ts';
import { getRetiredPath, getTransitionClaimPath, waitForOther } from './transitionClaim.ts';
import {
  orUnavailable,
  SessionTranscriptChangedError,
  SessionWriterConflictError,
  SessionWriterError,
  SessionWriterUnavailableError,
} from './writerErrors.ts';

export interface LeaseOptions {
  runtimeBaseDir: string;
  sessionId: string;
  /** The file that only the holder writes. It need not exist yet. */
  transcriptPath: string;
  processKind?: ProcessKind;
  /** Takes a lock over only when its owner is proven gone on this machine. */
  reclaimPolicy?: 'local';
  /** For holders that seal the session when they hand it over. Everybody accepts a sealed one. */
  takeoverPolicy?: 'certified';
  tarnVersion?: string;
  /** Gets the transcript while it is checked, so that it is not read a second time. */
  transcriptSink?: TranscriptSink;
  /** Asked while a long transcript is read. */
  isAborted?: () => boolean;
}

/** Added to a transcript's path by those who maintain a session's files but write no records. */
export const MAINTENANCE_SUFFIX = '.maintenance';

export interface AcquiredLease {
  lockPath: string;
  record: ActiveLockRecord;
  /** Device and inode of the lock file, where the file system numbers its files. */
  lockIdentity: { dev: bigint; ino: bigint } | undefined;
  snapshot: TranscriptSnapshot;
}

const logger = createDebugLogger('SESSION_WRITER');

/** Makes this process the only one that may write a session's transcript. */
export async function acquireLease(options: LeaseOptions): Promise<AcquiredLease> {
  let lockPath = '';
  try {
    return await orUnavailable(async () => {
      lockPath = getSessionLockPath(options.runtimeBaseDir, options.sessionId);
      return await new LeaseAcquisition(options, lockPath, await createRecord(options)).run();
    });
  } catch (error) {
    logFailure(error, lockPath, options);
    throw error;
  }
}

/** Else the session would go on, and nothing of that be saved. */
async function assertIsWritable(transcriptPath: string): Promise<void> {
  try {
    await access(transcriptPath, constants.W_OK);
  } catch (error) {
    if (!hasErrorCode(error, 'EROFS')) return;
    throw new SessionWriterUnavailableError(
      'This session can only be read here. A sandbox can go on with the one that it was started with: tarn --sandbox --resume <id>.',
    );
  }
}

class LeaseAcquisition {
  private readonly options: LeaseOptions;
  private readonly lockPath: string;
  private readonly record: ActiveLockRecord;
  private readonly text: string;
  private readonly transcriptPath: string;
  private readonly relativePath: string;
  /** How often another process was in the middle of something. */
  private waits = 0;

  constructor(options: LeaseOptions, lockPath: string, record: ActiveLockRecord) {
    this.options = options;
    this.lockPath = lockPath;
    this.record = record;
    this.text = JSON.stringify(record);
    this.transcriptPath = resolve(options.transcriptPath);
    this.relativePath = getTranscriptRelativePath(options.runtimeBaseDir, this.transcriptPath);
  }

  async run(): Promise<AcquiredLease> {
    await assertTranscriptFilesystemProvidesIdentity(this.transcriptPath);
    await assertIsWritable(this.transcriptPath);
    const lockFolder = dirname(this.lockPath);
    await mkdir(lockFolder, { recursive: true, mode: 0o700 });
    try {
      const handedOver = await this.takeLock();
      await flushLockDirectory(lockFolder);
      const { dev, ino } = await lstat(this.lockPath, { bigint: true });
      return {
        lockPath: this.lockPath,
        record: this.record,
        lockIdentity: hasVerifiableInode(ino) ? { dev, ino } : undefined,
        snapshot: handedOver ?? (await this.readTranscript()),
      };
    } catch (error) {
      await this.withdraw().catch(failure => logger.warn('A lock was left behind:', failure));
      throw error;
    }
  }

  /** Gives the transcript when it had to be read to accept a hand-over. */
  private async takeLock(): Promise<TranscriptSnapshot | undefined> {
    for (let attempt = 1; attempt <= LOCK_ATTEMPTS + this.waits; attempt++) {
      if (await installLockRecord(this.lockPath, this.record)) {
        if (await this.isSettled()) return undefined;
        // The name was free only for a moment, in the middle of a hand-over.
        await this.withdraw();
        await waitForOther(++this.waits);
        continue;
      }
      const found = await judgeLock(this.lockPath, this.options.sessionId);
      if (found.state === 'missing') continue;
      if (found.state === 'live') throw new SessionWriterConflictError(found.ownerKind);
      const taken =
        found.state === 'sealed' ? await this.acceptSealed(found) : await this.reclaim(found);
      if (taken) return taken.snapshot;
    }
    throw new SessionWriterUnavailableError();
  }

  private async acceptSealed(sealed: SealedLock): Promise<Taken | undefined> {
    const claim = await judgeLock(getTransitionClaimPath(this.lockPath), this.options.sessionId);
    if (claim.state === 'live') {
      // The seal may still be taken back.
      await waitForOther(++this.waits);
      return undefined;
    }
    // Maintenance has to be possible for a transcript that was damaged after its hand-over.
    const sealedPath = sealed.record.transcript.relative_path;
    if (this.relativePath === sealedPath + MAINTENANCE_SUFFIX) return await this.reclaim(sealed);

    let proof: TranscriptProof;
    let snapshot: TranscriptSnapshot;
    try {
      snapshot = await this.readTranscript();
      proof = { state: snapshot.state, sha256: getDigest(snapshot) };
      assertSealedProofMatches(sealed.record, this.relativePath, proof);
      proof.handle = await openTranscriptForRead(this.transcriptPath, snapshot.state);
    } catch (error) {
      // A quicker successor may be writing already.
      if (error instanceof SessionTranscriptChangedError && !this.isStillThere(sealed)) {
        return undefined;
      }
      throw error;
    }
    try {
      if (!(await this.reclaim(sealed))) return undefined;
      await validateOpenTranscriptProof(this.transcriptPath, proof);
      return { snapshot };
    } finally {
      await proof.handle?.close().catch(() => {});
    }
  }

  /** Replaces a lock whose owner is gone. Undefined when another process was quicker. */
  private async reclaim(left: LeftLock): Promise<Taken | undefined> {
    let guardPath: string;
    try {
      guardPath = await acquireReclaimGuard(this.lockPath, left.ownerId, this.record);
    } catch (error) {
      if (!(error instanceof ReclaimGuardHeldError)) throw error;
      await waitForOther(++this.waits);
      return undefined;
    }
    try {
      // Before the guard was ours, another process may have reclaimed the same lock.
      if (!this.isStillThere(left)) return undefined;
      return (await this.replace(left.text)) && (await this.isSettled()) ? {} : undefined;
    } finally {
      await removeExactRecord(guardPath, this.text);
    }
  }

  private isStillThere({ text }: LeftLock): boolean {
    return inspectExactRecord(this.lockPath, text).state === 'exact';
  }

  private async replace(leftText: string): Promise<boolean> {
    const movedPath = `${this.lockPath}.moved.${this.record.owner_id}`;
    await rename(this.lockPath, movedPath);
    try {
      if (inspectExactRecord(movedPath, leftText).state === 'exact') {
        const isInstalled = await installLockRecord(this.lockPath, this.record);
        await rm(movedPath, { force: true });
        return isInstalled;
      }
    } catch (error) {
      await restoreMovedLock(movedPath, this.lockPath);
      throw error;
    }
    await restoreMovedLock(movedPath, this.lockPath);
    return false;
  }

  /**
   * Whether no owner is just replacing its record. The claim of one that died over it would keep
   * this owner from ever handing over, so it is removed.
   */
  private async isSettled(): Promise<boolean> {
    const claimPath = getTransitionClaimPath(this.lockPath);
    const claim = await judgeLock(claimPath, this.options.sessionId);
    if (claim.state === 'missing') return true;
    if (claim.state === 'live') return false;
    await removeExactRecord(claimPath, claim.text);
    await rm(getRetiredPath(this.lockPath, claim.ownerId), { force: true });
    return true;
  }

  private async withdraw(): Promise<void> {
    if (inspectExactRecord(this.lockPath, this.text).state !== 'exact') return;
    await removeExactRecord(this.lockPath, this.text);
    await flushLockDirectory(dirname(this.lockPath));
  }

  private readTranscript(): Promise<TranscriptSnapshot> {
    const { isAborted, transcriptSink: sink } = this.options;
    return captureTranscriptSnapshot(this.transcriptPath, undefined, { isAborted, sink });
  }
}

interface Taken {
  snapshot?: TranscriptSnapshot;
}

interface LeftLock {
  ownerId: string;
  text: string;
}

interface SealedLock extends LeftLock {
  state: 'sealed';
  record: SealedLockRecord;
}

type JudgedLock =
  | { state: 'missing' }
  | { state: 'live'; ownerKind: ProcessKind }
  | ({ state: 'stale' } & LeftLock)
  | SealedLock;

async function judgeLock(path: string, sessionId: string): Promise<JudgedLock> {
  const found = await inspectLock(path, sessionId);
  if (found.state === 'missing') return { state: 'missing' };
  if (found.state === 'sealed') return { ...found, ownerId: found.record.owner_id };
  const ownerId = getDeadOwnerId(found);
  if (ownerId === undefined) {
    return { state: 'live', ownerKind: 'record' in found ? found.record.process_kind : 'unknown' };
  }
  return { state: 'stale', ownerId, text: found.text };
}

async function createRecord(options: LeaseOptions): Promise<ActiveLockRecord> {
  const namespaceId = readPidNamespaceId();
  // On some systems a program has to be started for this.
  ownStartIdentity ??= await readProcessStartIdentity(process.pid);
  const startIdentity = ownStartIdentity;
  return {
    schema_version: LOCK_SCHEMA_VERSION,
    state: 'active',
    owner_id: randomUUID(),
    process_kind: options.processKind ?? 'unknown',
    session_id: options.sessionId,
    tarn_version: options.tarnVersion ?? null,
    hostname: hostname(),
    pid: process.pid,
    ...(namespaceId !== null && { pid_namespace_id: namespaceId }),
    ...(startIdentity !== undefined && { process_start_identity: startIdentity }),
    acquired_at: new Date().toISOString(),
  };
}

let ownStartIdentity: string | undefined;

function logFailure(error: unknown, path: string, options: LeaseOptions): void {
  const kind = error instanceof SessionWriterError ? error.errorKind : 'unknown';
  const lockPath = JSON.stringify(path);
  const transcriptPath = JSON.stringify(resolve(options.transcriptPath));
  logger.debug(
    `Session writer lease acquisition failed stage=acquire errorKind=${kind} lockPath=${lockPath} transcriptPath=${transcriptPath} error=${getErrorMessage(error)}`,
  );
  if (
    error instanceof SessionWriterConflictError ||
    error instanceof SessionWriterUnavailableError
  ) {
    const sessionId = JSON.stringify(options.sessionId);
    logger.info(
      `Session writer fence blocks access; it does not prove that a writer is still alive. sessionId=${sessionId} lockPath=${lockPath} Close the owning session normally and retry. For residual locks, fence all writers including ACP children before recovery; see docs/users/conversations-recovery.md.`,
    );
  }
}
