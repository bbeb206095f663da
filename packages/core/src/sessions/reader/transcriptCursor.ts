// A client that reads a transcript page by page is given its place as a signed text. It can hand the
// text back to any process of the workspace, and can neither change it nor make one up.
import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto';
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Storage } from '../../config/storage/storage.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { atomicWriteFile } from '../../utils/files/atomicWrite.ts';
import { installExclusively, withFileLock } from '../../utils/files/fileLock.ts';
import { readMember } from '../../utils/json/members.ts';

/** Which file a transcript is. As texts, since inode numbers pass 2^53. */
export interface FileIdentity {
  dev: string;
  ino: string;
}

/** A version of a transcript: the file up to a size. */
export interface TranscriptVersion {
  sessionId: string;
  fileIdentity: FileIdentity;
  snapshotSize: number;
  leafUuid: string | null;
  startTime: string;
  /** When the file was last written to, as ISO time. */
  lastUpdated: string;
}

export interface CursorState extends TranscriptVersion {
  /** Where the next page begins; for a backward read, where it ends. */
  position: number;
  direction?: 'backward';
  /** What showing the records again has to remember from one page to the next. */
  replay?: object;
}

export class SessionTranscriptCursorError extends Error {
  override name = 'SessionTranscriptCursorError';
  readonly code = 'invalid_transcript_cursor';

  constructor() {
    super('The transcript cursor is not valid.');
  }
}

export class SessionTranscriptCursorCodec {
  private readonly key: Buffer;

  constructor(key: Uint8Array) {
    if (key.length !== CURSOR_HMAC_KEY_BYTES) {
      throw new RangeError(`Transcript cursor signing key must be ${CURSOR_HMAC_KEY_BYTES} bytes`);
    }
    this.key = Buffer.from(key);
  }

  encode(state: CursorState): string {
    return this.sign(cursorPayload(state));
  }

  decode(text: string): CursorState {
    const state = this.verify(text);
    if (isCursorState(state)) return state;
    throw new SessionTranscriptCursorError();
  }

  encodeSnapshot(version: TranscriptVersion): string {
    return this.sign(snapshotPayload(version));
  }

  decodeSnapshot(text: string): TranscriptVersion {
    const state = this.verify(text);
    if (readMember(state, 'kind') === SNAPSHOT_KIND && isVersion(state)) return state;
    throw new SessionTranscriptCursorError();
  }

  private sign(payload: object): string {
    const body = Buffer.from(JSON.stringify(payload)).toString('base64url');
    return `${body}.${this.getSignature(body).toString('base64url')}`;
  }

  private verify(text: string): unknown {
    const [body = '', signature = '', ...rest] = text.split('.');
    const given = Buffer.from(signature, 'base64url');
    const expected = this.getSignature(body);
    // Compared as text too: several texts decode to the same bytes.
    const isOwn =
      rest.length === 0 &&
      given.length === expected.length &&
      timingSafeEqual(given, expected) &&
      given.toString('base64url') === signature;
    if (!isOwn) throw new SessionTranscriptCursorError();
    const value: unknown = JSON.parse(Buffer.from(body, 'base64url').toString('utf8'));
    if (readMember(value, 'v') !== CURSOR_VERSION) throw new SessionTranscriptCursorError();
    return value;
  }

  private getSignature(body: string): Buffer {
    return createHmac('sha256', this.key).update(body).digest();
  }
}

export const CURSOR_HMAC_KEY_BYTES = 32;
const CURSOR_VERSION = 1;
const SNAPSHOT_KIND = 'snapshot';

function cursorPayload(state: CursorState): object {
  const { sessionId, fileIdentity, snapshotSize, position, direction, replay } = state;
  return {
    v: CURSOR_VERSION,
    sessionId,
    fileIdentity: { dev: fileIdentity.dev, ino: fileIdentity.ino },
    snapshotSize,
    position,
    ...(direction === 'backward' && { direction }),
    leafUuid: state.leafUuid,
    startTime: state.startTime,
    lastUpdated: state.lastUpdated,
    ...(replay && { replay }),
  };
}

function snapshotPayload(version: TranscriptVersion): object {
  const { sessionId, fileIdentity, snapshotSize, leafUuid, startTime, lastUpdated } = version;
  return {
    v: CURSOR_VERSION,
    kind: SNAPSHOT_KIND,
    sessionId,
    fileIdentity: { dev: fileIdentity.dev, ino: fileIdentity.ino },
    snapshotSize,
    leafUuid,
    startTime,
    lastUpdated,
  };
}

/** The signature says that it is one of ours, and this which of them. */
function isCursorState(value: unknown): value is CursorState {
  return isVersion(value) && Number.isSafeInteger(readMember(value, 'position'));
}

function isVersion(value: unknown): value is TranscriptVersion {
  return (
    typeof readMember(value, 'sessionId') === 'string' &&
    Number.isSafeInteger(readMember(value, 'snapshotSize'))
  );
}

// The workspace's own key

type KeyStorage = Pick<Storage, 'getProjectDir'>;

export async function encodeSessionTranscriptCursor(
  state: CursorState,
  storage: KeyStorage,
): Promise<string> {
  return (await getWorkspaceCodec(storage)).encode(state);
}

export async function decodeSessionTranscriptCursor(
  text: string,
  storage: KeyStorage,
): Promise<CursorState> {
  return (await getWorkspaceCodec(storage)).decode(text);
}

export async function encodeSessionTranscriptSnapshot(
  version: TranscriptVersion,
  storage: KeyStorage,
): Promise<string> {
  return (await getWorkspaceCodec(storage)).encodeSnapshot(version);
}

export async function decodeSessionTranscriptSnapshot(
  text: string,
  storage: KeyStorage,
): Promise<TranscriptVersion> {
  return (await getWorkspaceCodec(storage)).decodeSnapshot(text);
}

async function getWorkspaceCodec(storage: KeyStorage): Promise<SessionTranscriptCursorCodec> {
  return new SessionTranscriptCursorCodec(await getCursorHmacKey(storage));
}

export async function getCursorHmacKey(storage: KeyStorage): Promise<Buffer> {
  const keyPath = getCursorHmacKeyPath(storage);
  const known = cursorHmacKeys.get(keyPath);
  if (known) return known;
  const key =
    (await readCursorHmacKey(keyPath)) ??
    (await writeCursorHmacKey(keyPath, randomBytes(CURSOR_HMAC_KEY_BYTES)));
  cursorHmacKeys.set(keyPath, key);
  return key;
}

function getCursorHmacKeyPath(storage: KeyStorage): string {
  return join(storage.getProjectDir(), 'transcript-cursor.key');
}

const cursorHmacKeys = new Map<string, Buffer>();

export async function readCursorHmacKey(keyPath: string): Promise<Buffer | undefined> {
  // Where files have no second names, another process may be in the middle of writing it.
  for (let attempt = 0; ; attempt++) {
    let text: string;
    try {
      text = await readFile(keyPath, 'utf8');
    } catch (error) {
      if (hasErrorCode(error, 'ENOENT')) return undefined;
      throw error;
    }
    const key = Buffer.from(text.trim(), 'base64url');
    if (key.length === CURSOR_HMAC_KEY_BYTES) return key;
    if (attempt >= READ_ATTEMPTS) break;
    await sleep(READ_PAUSE_MS);
  }
  logger.warn(`invalid cursor signing key at ${keyPath}; replacing persisted key`);
  return undefined;
}

const READ_ATTEMPTS = 20;
const READ_PAUSE_MS = 50;

/** Gives the key that is in force afterwards, which may be the one of another process. */
export async function writeCursorHmacKey(keyPath: string, key: Buffer): Promise<Buffer> {
  const text = `${key.toString('base64url')}\n`;
  await mkdir(dirname(keyPath), { recursive: true, mode: 0o700 });
  const temporary = `${keyPath}.${process.pid}-${randomBytes(6).toString('hex')}.tmp`;
  await writeFile(temporary, text, { mode: 0o600, flag: 'wx' });
  try {
    if (await installExclusively(temporary, keyPath)) return key;
    // Of several processes that have found a damaged key, one replaces it.
    return await withFileLock(keyPath, async () => {
      const other = await readCursorHmacKey(keyPath);
      if (other) return other;
      await atomicWriteFile(keyPath, text, { mode: 0o600, forceMode: true });
      return key;
    });
  } finally {
    await rm(temporary, { force: true });
  }
}

const logger = createDebugLogger('TRANSCRIPT_READER');
