// What moves or deletes a session's files must do it to the very files that were looked at. An
// empty or damaged transcript counts here: it has its place like any other.
import { type BigIntStats, lstatSync } from 'node:fs';
import { type FileHandle, lstat } from 'node:fs/promises';
import { StringDecoder } from 'node:string_decoder';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { hasVerifiableInode, openNoFollow } from '../../utils/files/fileIdentity.ts';
import { type JsonlRecord, parseLineTolerant } from '../../utils/files/jsonl.ts';
import {
  SessionTranscriptChangedError,
  SessionTranscriptIdentityUnavailableError,
} from '../lock/writerErrors.ts';
import { sessionBelongsToProject, toSessionHead } from '../store/projectMembership.ts';
import { SessionStorageEntryError } from '../store/sessionErrors.ts';
import { type SessionLocation, toLocation } from '../store/sessionLocation.ts';
import {
  ARCHIVE_STATES,
  type ArchiveState,
  getSessionFilePath,
  isSessionFileName,
  type ProjectStore,
} from '../store/sessionPaths.ts';

/**
 * Describes one transcript as it stood at one moment. The device and inode numbers say which file
 * it is, the size and the two times whether it was touched since. A path alone would not do,
 * because another file can take its place.
 */
export interface MaintainableIdentity {
  state: ArchiveState;
  filePath: string;
  dev: bigint;
  ino: bigint;
  size: number;
  mtimeMs: number;
  ctimeMs: number;
}

/**
 * Holds at most one identity for each archive state. The location is worked out from those same
 * identities, so the two can't disagree; without a file they are undefined and empty.
 */
export interface MaintainableSnapshot {
  location: SessionLocation | undefined;
  identities: MaintainableIdentity[];
}

/** Where a session can be maintained; nothing when it is another project's. */
export async function getMaintainableSessionLocation(
  store: ProjectStore,
  sessionId: string,
): Promise<SessionLocation | undefined> {
  try {
    return (await resolveMaintainableSessionSnapshot(store, sessionId)).location;
  } catch (error) {
    // Only a session that is wholly another project's counts as absent. An ambiguous one or an
    // entry that is no regular file still throws, so callers don't take it for a missing session.
    const isForeign =
      error instanceof SessionStorageEntryError && error.reason === 'foreign_project';
    if (isForeign) return undefined;
    throw error;
  }
}

export async function resolveMaintainableSessionSnapshot(
  store: ProjectStore,
  sessionId: string,
): Promise<MaintainableSnapshot> {
  // An id that gives no valid session file name counts as not found before any path is built from
  // it.
  if (!isSessionFileName(`${sessionId}.jsonl`)) return { location: undefined, identities: [] };
  const identities: MaintainableIdentity[] = [];
  let isForeign = false;
  // The loop goes on after a foreign transcript, because the reason below depends on what lies in
  // the other folder too.
  for (const state of ARCHIVE_STATES) {
    const found = await readMaintainableSessionIdentity(store, sessionId, state);
    if (found === 'foreign') isForeign = true;
    else if (found) identities.push(found);
  }
  if (isForeign) {
    // A foreign transcript alone gives 'foreign_project'. With a foreign one in one folder and an
    // own one in the other, identities has one entry and the reason is 'ambiguous_project'.
    const reason = identities.length === 0 ? 'foreign_project' : 'ambiguous_project';
    throw new SessionStorageEntryError(sessionId, reason);
  }
  const has = (state: ArchiveState) => identities.some(identity => identity.state === state);
  return { location: toLocation(has('active'), has('archived')), identities };
}

/** Asked right before files are moved or deleted. */
export function assertMaintainableSessionUnchanged(
  store: ProjectStore,
  sessionId: string,
  { identities }: MaintainableSnapshot,
): void {
  for (const state of ARCHIVE_STATES) {
    const expected = identities.find(identity => identity.state === state);
    const filePath = getSessionFilePath(store.storage, sessionId, state);
    // The synchronous call lets a caller rename in the same turn, with no other code of this
    // process in between. A missing file gives undefined here instead of an error.
    const status = lstatSync(filePath, { bigint: true, throwIfNoEntry: false });
    if (!status && !expected) continue;
    // A transcript that has appeared in a folder counts as a change just like one that has
    // vanished.
    if (!status || !expected) throw new SessionTranscriptChangedError();
    const found = maintainableSessionIdentity(sessionId, state, filePath, status);
    if (!isSameIdentity(expected, found)) throw new SessionTranscriptChangedError();
  }
}

async function readMaintainableSessionIdentity(
  store: ProjectStore,
  sessionId: string,
  state: ArchiveState,
): Promise<MaintainableIdentity | 'foreign' | undefined> {
  const filePath = getSessionFilePath(store.storage, sessionId, state);
  let file: FileHandle;
  try {
    // Looking at the entry itself first gives a link or a folder the 'non_regular' error. ENOENT
    // is caught for both calls, so a file that vanishes between them counts as absent.
    const status = await lstat(filePath);
    if (!status.isFile()) throw new SessionStorageEntryError(sessionId, 'non_regular');
    file = await openNoFollow(filePath);
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return undefined;
    throw error;
  }
  try {
    // Without a readable record there is no head, and the file is taken as maintainable.
    const head = toSessionHead(await readFirstMaintainableRecord(file, filePath));
    if (head && !(await sessionBelongsToProject(store.storage, { sessionId, cwd: head.cwd }))) {
      return 'foreign';
    }
    // Asks the open handle and not the path, so the identity belongs to the very file whose head
    // was checked, even if the path has been replaced meanwhile.
    const status = await file.stat({ bigint: true });
    return maintainableSessionIdentity(sessionId, state, filePath, status);
  } finally {
    await file.close();
  }
}

export function maintainableSessionIdentity(
  sessionId: string,
  state: ArchiveState,
  filePath: string,
  status: BigIntStats,
): MaintainableIdentity {
  if (!status.isFile()) throw new SessionStorageEntryError(sessionId, 'non_regular');
  const { dev, ino, size, mtimeNs, ctimeNs } = status;
  // Without a usable inode number a replaced file could not be told from the one that was seen.
  if (!hasVerifiableInode(ino)) throw new SessionTranscriptIdentityUnavailableError();
  return {
    state,
    filePath,
    dev,
    ino,
    size: Number(size),
    mtimeMs: Number(mtimeNs) / 1e6,
    ctimeMs: Number(ctimeNs) / 1e6,
  };
}

/** Nothing when the file holds no records. */
export async function readFirstMaintainableRecord(
  file: FileHandle,
  path: string,
): Promise<JsonlRecord | undefined> {
  // Keeps back the bytes of a character that is cut by the end of a chunk until the next chunk
  // completes it.
  const decoder = new StringDecoder('utf8');
  const buffer = Buffer.allocUnsafe(CHUNK_BYTES);
  const pending: string[] = [];
  let pendingLength = 0;
  for (let position = 0; ; ) {
    const { bytesRead } = await file.read(buffer, 0, CHUNK_BYTES, position);
    position += bytesRead;
    // A read of 0 bytes is the end of the file. Then nothing is held back as rest, so a last line
    // without a line break is parsed too.
    const text = bytesRead > 0 ? decoder.write(buffer.subarray(0, bytesRead)) : decoder.end();
    const lines = text.split('\n');
    // From a chunk '\n{"a":1}\n{"b' the rest is '{"b'. The blank first line is skipped and the
    // second gives the record.
    const rest = bytesRead > 0 ? (lines.pop() ?? '') : '';
    for (const piece of lines) {
      const line = [...pending, piece].join('').trim();
      // Cleared before parsing, so a damaged line is dropped and the search goes on with the next
      // one.
      pending.length = pendingLength = 0;
      const [record] = line ? parseLineTolerant(line, path) : [];
      if (record) return record;
    }
    if (bytesRead === 0) return undefined;
    pending.push(rest);
    pendingLength += rest.length;
    // The limit holds for one unfinished line, since the count starts again at each line break.
    if (pendingLength > MAX_MAINTAINABLE_FIRST_RECORD_BYTES) {
      const start = pending.join('').trimStart();
      // Whose it is stands in a record that is too long to be read.
      if (!start || start.startsWith('{')) throw new SessionTranscriptIdentityUnavailableError();
      return undefined;
    }
  }
}

/** It may hold an image that was pasted into the first prompt. */
export const MAX_MAINTAINABLE_FIRST_RECORD_BYTES = 32 * 1024 * 1024;
const CHUNK_BYTES = 64 * 1024;

/**
 * State and path are left out, as the caller has already paired the two by state. The change time
 * also catches a rewrite of equal size whose modification time was put back.
 */
function isSameIdentity(one: MaintainableIdentity, other: MaintainableIdentity): boolean {
  return (
    one.dev === other.dev &&
    one.ino === other.ino &&
    one.size === other.size &&
    one.mtimeMs === other.mtimeMs &&
    one.ctimeMs === other.ctimeMs
  );
}
