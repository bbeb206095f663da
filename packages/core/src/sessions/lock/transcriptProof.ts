// What a writer remembers about its transcript, to notice when another program has changed it. Usually
// the file's status tells; the bytes are read only when nothing but its times differ.
import { createHash, type Hash } from 'node:crypto';
import { type BigIntStats, constants } from 'node:fs';
import { type FileHandle, lstat, mkdir, open, stat } from 'node:fs/promises';
import { dirname, isAbsolute, relative, resolve, sep } from 'node:path';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { hasVerifiableInode, openNoFollow } from '../../utils/files/fileIdentity.ts';
import type { SealedLockRecord } from './lockRecord.ts';
import {
  createUnavailableError,
  orUnavailable,
  SessionTranscriptChangedError,
  SessionTranscriptIdentityUnavailableError,
} from './writerErrors.ts';

export type TranscriptState =
  | { exists: false; byteLength: 0 }
  | { exists: true; byteLength: number; fingerprint: TranscriptFingerprint };

export interface TranscriptFingerprint {
  dev: bigint;
  ino: bigint;
  mode: bigint;
  uid: bigint;
  gid: bigint;
  nlink: bigint;
  birthtimeMs: number;
  ctimeMs: number;
  mtimeMs: number;
}

/** The transcript up to a moment. Its writer takes it along with each line. */
export interface TranscriptSnapshot {
  state: TranscriptState;
  /** Over all bytes so far. Copied to get a digest of them. */
  hash: Hash;
  attempts: number;
  /** A crash or a full disk has torn the last line. */
  isLineOpen: boolean;
}

export interface TranscriptProof {
  state: TranscriptState;
  /** Of the file that was read, when there is one. */
  handle?: FileHandle;
  sha256: string;
}

/** Gets the bytes of a transcript while they are hashed. */
export interface TranscriptSink {
  /** From here on the transcript comes from its first byte, also if some of it came before. */
  begin(): void;
  /** The bytes are valid only during the call. */
  push(bytes: Uint8Array): void;
}

const logger = createDebugLogger('SESSION_WRITER');

const MISSING: TranscriptState = { exists: false, byteLength: 0 };
const HARD_FIELDS = ['dev', 'ino', 'mode', 'uid', 'gid', 'nlink'] as const;
const TIME_FIELDS = ['birthtimeMs', 'ctimeMs', 'mtimeMs'] as const;

export function sameTranscriptState(expected: TranscriptState, current: TranscriptState): boolean {
  return transcriptStateChangedFields(expected, current).length === 0;
}

/** Whether nothing but the times of a file may have changed. */
export function sameHardState(expected: TranscriptState, current: TranscriptState): boolean {
  const times: readonly string[] = TIME_FIELDS;
  return transcriptStateChangedFields(expected, current).every(field => times.includes(field));
}

export function transcriptStateChangedFields(
  expected: TranscriptState,
  current: TranscriptState,
): string[] {
  if (!expected.exists || !current.exists) {
    return expected.exists === current.exists ? [] : ['exists'];
  }
  const fields = [...HARD_FIELDS, ...TIME_FIELDS].filter(
    field => expected.fingerprint[field] !== current.fingerprint[field],
  );
  return expected.byteLength === current.byteLength ? fields : ['byteLength', ...fields];
}

/** The state from the path alone. A link or a folder in its place may have been put there by another program. */
export async function inspectTranscriptPath(
  path: string,
  isInvalidPathChange: boolean,
): Promise<TranscriptState> {
  let stats: BigIntStats;
  try {
    stats = await lstat(path, { bigint: true });
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return MISSING;
    throw error;
  }
  if (stats.isFile()) return toState(stats);
  throw isInvalidPathChange
    ? new SessionTranscriptChangedError()
    : createUnavailableError(`'${path}' is not a regular file.`);
}

export async function openTranscriptForRead(
  path: string,
  expected?: TranscriptState,
): Promise<FileHandle | undefined> {
  const current = await inspectTranscriptPath(path, expected !== undefined);
  if (expected) assertSameHardState(expected, current);
  if (!current.exists) return undefined;
  try {
    return await openNoFollow(path);
  } catch (error) {
    if (expected) await throwIfChanged(path, expected, error, 'ENOENT', 'ELOOP');
    throw error;
  }
}

export async function openTranscriptForAppend(
  path: string,
  expected: TranscriptState,
): Promise<FileHandle> {
  assertSameHardState(expected, await inspectTranscriptPath(path, true));
  const noFollow: number | undefined = constants.O_NOFOLLOW;
  const create = expected.exists ? 0 : constants.O_CREAT | constants.O_EXCL;
  const flags = constants.O_WRONLY | constants.O_APPEND | (noFollow ?? 0) | create;
  try {
    return await open(path, flags, 0o600);
  } catch (error) {
    await throwIfChanged(path, expected, error, 'EEXIST', 'ENOENT', 'ELOOP');
    throw error;
  }
}

export function getTranscriptState(
  path: string,
  expected?: TranscriptState,
): Promise<TranscriptState> {
  return orUnavailable(async () => {
    const file = await openTranscriptForRead(path, expected);
    if (!file) return MISSING;
    try {
      return await readState(file);
    } finally {
      await file.close().catch(() => {});
    }
  });
}

export interface SnapshotOptions {
  /** Asked between the pieces of a long transcript. */
  isAborted?: () => boolean;
  sink?: TranscriptSink;
}

/** Reads the whole transcript. */
export function captureTranscriptSnapshot(
  path: string,
  expected?: TranscriptState,
  options: SnapshotOptions = {},
): Promise<TranscriptSnapshot> {
  return orUnavailable(async () => {
    for (let attempts = 1; attempts <= SNAPSHOT_ATTEMPTS; attempts++) {
      options.sink?.begin();
      const file = await openTranscriptForRead(path, expected);
      if (!file) {
        return { state: MISSING, hash: createHash('sha256'), attempts: 1, isLineOpen: false };
      }
      try {
        const state = await readState(file);
        const content = await hashContent(file, state.byteLength, options);
        const isStable = sameTranscriptState(state, await readState(file));
        if (content && isStable) return { state, attempts, ...content };
      } finally {
        await file.close().catch(() => {});
      }
    }
    // Another program keeps writing.
    throw new SessionTranscriptChangedError();
  });
}

const SNAPSHOT_ATTEMPTS = 3;

/** Undefined when the file is shorter than it was a moment ago. */
async function hashContent(
  file: FileHandle,
  byteLength: number,
  { isAborted, sink }: SnapshotOptions,
): Promise<Pick<TranscriptSnapshot, 'hash' | 'isLineOpen'> | undefined> {
  const hash = createHash('sha256');
  const buffer = Buffer.allocUnsafe(Math.min(byteLength, CHUNK_BYTES));
  let isLineOpen = false;
  for (let position = 0; position < byteLength; ) {
    if (isAborted?.()) throw new Error('Reading the transcript was cancelled.');
    const length = Math.min(buffer.length, byteLength - position);
    const { bytesRead } = await file.read(buffer, 0, length, position);
    if (bytesRead === 0) return undefined;
    const bytes = buffer.subarray(0, bytesRead);
    hash.update(bytes);
    sink?.push(bytes);
    isLineOpen = bytes.at(-1) !== LINE_FEED;
    position += bytesRead;
  }
  return { hash, isLineOpen };
}

const CHUNK_BYTES = 256 * 1024;
const LINE_FEED = 0x0a;

/**
 * Appends text and has it on the disk. A torn line before it is ended first, so that it costs no
 * more than itself. The snapshot follows what really got into the file, also when writing fails.
 */
export async function appendToTranscript(
  path: string,
  snapshot: TranscriptSnapshot,
  text: string,
): Promise<void> {
  const { state: before } = snapshot;
  if (!before.exists) await mkdir(dirname(path), { recursive: true });
  const file = await openTranscriptForAppend(path, before);
  try {
    if (before.exists) assertSameHardState(before, await readState(file));
    const bytes = Buffer.from(snapshot.isLineOpen ? `\n${text}` : text);
    let written = 0;
    try {
      while (written < bytes.length) {
        written += (await file.write(bytes, written)).bytesWritten;
      }
      await file.datasync();
    } finally {
      const state = await readState(file);
      if (state.byteLength === before.byteLength + written) {
        snapshot.state = state;
        snapshot.hash.update(bytes.subarray(0, written));
        if (written > 0) snapshot.isLineOpen = bytes[written - 1] !== LINE_FEED;
      }
    }
    if (snapshot.state.byteLength !== before.byteLength + written) {
      throw new SessionTranscriptChangedError();
    }
  } finally {
    await file.close().catch(() => {});
  }
  if (process.platform === 'win32') await adoptSettledTimes(path, snapshot);
}

/** Windows sets the times of a file when it is closed. */
async function adoptSettledTimes(path: string, snapshot: TranscriptSnapshot): Promise<void> {
  const settled = await inspectTranscriptPath(path, true);
  if (sameHardState(snapshot.state, settled)) snapshot.state = settled;
}

export function getDigest(snapshot: Pick<TranscriptSnapshot, 'hash'>): string {
  return snapshot.hash.copy().digest('hex');
}

export function getTranscriptRelativePath(runtimeBaseDir: string, transcriptPath: string): string {
  const path = relative(resolve(runtimeBaseDir), resolve(transcriptPath));
  if (!path || isAbsolute(path) || path === '..' || path.startsWith(`..${sep}`)) {
    throw createUnavailableError('Session transcript is outside the runtime base');
  }
  return path.replaceAll(sep, '/');
}

/** Whether a proof still describes the file at the path. */
export function validateOpenTranscriptProof(path: string, proof: TranscriptProof): Promise<void> {
  return orUnavailable(async () => {
    if (!proof.state.exists) {
      if ((await getTranscriptState(path)).exists) throw new SessionTranscriptChangedError();
      return;
    }
    if (!proof.handle) throw createUnavailableError('The transcript is not open.');
    try {
      const [opened, current] = await Promise.all([
        proof.handle.stat({ bigint: true }),
        lstat(path, { bigint: true }),
      ]);
      if (!opened.isFile() || !current.isFile()) {
        throw createUnavailableError(`'${path}' is not a regular file.`);
      }
      if (!hasVerifiableInode(current.ino)) throw new SessionTranscriptIdentityUnavailableError();
      const isSameFile = opened.dev === current.dev && opened.ino === current.ino;
      if (!isSameFile || !sameTranscriptState(proof.state, toState(opened))) {
        throw new SessionTranscriptChangedError();
      }
    } catch (error) {
      throw hasErrorCode(error, 'ENOENT') ? new SessionTranscriptChangedError() : error;
    }
  });
}

/** Whether the transcript is the one that its last writer handed over. */
export function assertSealedProofMatches(
  { transcript }: SealedLockRecord,
  relativePath: string,
  { state, sha256 }: Pick<TranscriptProof, 'state' | 'sha256'>,
): void {
  const isSame =
    transcript.relative_path === relativePath &&
    transcript.exists === state.exists &&
    transcript.byte_length === state.byteLength &&
    transcript.sha256 === sha256;
  if (!isSame) throw new SessionTranscriptChangedError();
}

/** Without inode numbers a transcript can't be told from another file that took its place. */
export async function assertTranscriptFilesystemProvidesIdentity(
  transcriptPath: string,
): Promise<void> {
  let folder = dirname(resolve(transcriptPath));
  for (;;) {
    try {
      const { ino } = await stat(folder, { bigint: true });
      if (hasVerifiableInode(ino)) return;
    } catch (error) {
      const parent = dirname(folder);
      if (!hasErrorCode(error, 'ENOENT', 'ENOTDIR') || parent === folder) return;
      folder = parent;
      continue;
    }
    throw new SessionTranscriptIdentityUnavailableError();
  }
}

function assertSameHardState(expected: TranscriptState, current: TranscriptState): void {
  if (sameHardState(expected, current)) return;
  const fields = transcriptStateChangedFields(expected, current).join(',');
  logger.debug(`Session transcript hard state changed changedFields=${fields}`);
  throw new SessionTranscriptChangedError();
}

/** A file that can't be opened may have been replaced right after it was looked at. */
async function throwIfChanged(
  path: string,
  expected: TranscriptState,
  error: unknown,
  ...codes: string[]
): Promise<void> {
  if (hasErrorCode(error, ...codes)) throw new SessionTranscriptChangedError();
  assertSameHardState(expected, await inspectTranscriptPath(path, true));
}

async function readState(file: FileHandle): Promise<TranscriptState> {
  return toState(await file.stat({ bigint: true }));
}

function toState(stats: BigIntStats): TranscriptState {
  const { dev, ino, mode, uid, gid, nlink, birthtimeNs, ctimeNs, mtimeNs } = stats;
  return {
    exists: true,
    byteLength: Number(stats.size),
    fingerprint: {
      dev,
      ino,
      mode,
      uid,
      gid,
      nlink,
      birthtimeMs: Number(birthtimeNs) / 1e6,
      ctimeMs: Number(ctimeNs) / 1e6,
      mtimeMs: Number(mtimeNs) / 1e6,
    },
  };
}
