/**
 * Programs that the user has registered, so that they can write to running sessions. Only a hash of
 * each one's token is kept.
 */
import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';
import { lstatSync } from 'node:fs';
import { mkdir, realpath } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { Storage } from '../config/storage/storage.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import { getErrorMessage, hasErrorCode } from '../utils/errors/errors.ts';
import { atomicWriteJSON, moveCorruptFileAside } from '../utils/files/atomicWrite.ts';
import { withFileLock } from '../utils/files/fileLock.ts';
import { readRegularText } from '../utils/files/regularFile.ts';
import { readMember, readText } from '../utils/json/members.ts';
import { parseJsonObject } from '../utils/json/parseJson.ts';
import { flattenPeerLabel } from './peerLabels.ts';

export interface PeerControllerRecord {
  id: string;
  /**
   * Already flattened, both when it is added and when it is read back.
   */
  label: string;
  /**
   * SHA-256 of the whole token in 64 hex digits. Entries that share it stand for the same token,
   * whatever their ids.
   */
  tokenHash: string;
  /** In milliseconds since the epoch. */
  createdAt: number;
}

export interface PeerControllerRegistry {
  schemaVersion: number;
  controllers: readonly PeerControllerRecord[];
}

/** What a message says of the controller that sent it. */
export type PeerController = Pick<PeerControllerRecord, 'id' | 'label'>;

export class PeerControllerError extends Error {
  /**
   * Lets a caller tell the cases apart without reading the message. Errors of the file system keep
   * their own type, and readForAddition relies on that difference.
   */
  readonly kind: 'unsafe-path' | 'damaged' | 'invalid-label';

  constructor(kind: PeerControllerError['kind'], message: string) {
    super(message);
    this.name = 'PeerControllerError';
    this.kind = kind;
  }
}

const PEER_CONTROLLER_SCHEMA_VERSION = 1;
const MAX_CONTROLLER_LABEL_CHARS = 64;
const REGISTRY_FILE_MODE = 0o600;
const REGISTRY_DIRECTORY_MODE = 0o700;

export function getPeerControllerRegistryPath(): string {
  return join(Storage.getGlobalTarnDir(), 'peer-controllers.json');
}

/** For a session that checks a token: in a damaged registry there is no match. */
export function readPeerControllerRegistrySync(
  path = getPeerControllerRegistryPath(),
): PeerControllerRegistry {
  try {
    // Single bad entries are skipped here, so one of them doesn't shut out the other controllers.
    // Only a file that can't be read as a whole ends in the empty registry.
    return readPeerControllerRegistryStrictSync(path, { skipMalformedEntries: true });
  } catch (error) {
    logger.warn(`The trusted controllers are not known: ${getErrorMessage(error)}`);
    return EMPTY;
  }
}

/**
 * Shared by all readers, so it must not be changed in place; an addition spreads it into a new
 * object.
 */
const EMPTY = { schemaVersion: PEER_CONTROLLER_SCHEMA_VERSION, controllers: [] };

/** For whoever shows or changes it. */
export function readPeerControllerRegistryStrictSync(
  path: string,
  { skipMalformedEntries = false } = {},
): PeerControllerRegistry {
  let text: string;
  try {
    text = readRegularText(path, MAX_REGISTRY_BYTES);
  } catch (error) {
    // No file yet means that nobody has been registered, which is no damage. Other failures to
    // read go on to the caller.
    if (hasErrorCode(error, 'ENOENT')) return EMPTY;
    throw error;
  }
  const value = parseJsonObject(text);
  const version = readMember(value, 'schemaVersion');
  const entries = readMember(value, 'controllers');
  // The version has to be the number 1 exactly. A file with 2 or "1" counts as damaged as a whole,
  // even when its entries are well formed.
  if (!Array.isArray(entries) || version !== PEER_CONTROLLER_SCHEMA_VERSION) {
    throw new PeerControllerError('damaged', `${path} is no list of trusted controllers.`);
  }
  const controllers = entries.map(toValidRecord).filter(record => record !== undefined);
  // With three entries of which one is malformed, the strict reading throws and speaks of 1
  // damaged entry, while the lenient one returns the other two.
  if (!skipMalformedEntries && controllers.length < entries.length) {
    const count = entries.length - controllers.length;
    throw new PeerControllerError('damaged', `${path} has ${count} damaged entries.`);
  }
  return { schemaVersion: version, controllers };
}

const MAX_REGISTRY_BYTES = 1024 * 1024;

function toValidRecord(value: unknown): PeerControllerRecord | undefined {
  const id = readText(value, 'id') ?? '';
  const tokenHash = readText(value, 'tokenHash') ?? '';
  // Flattened before it is checked, so a label edited by hand in the file reaches nobody in its
  // raw form, and one that flattens to nothing makes the entry invalid.
  const label = flattenPeerLabel(readText(value, 'label') ?? '');
  const createdAt = readMember(value, 'createdAt');
  const isValid =
    /^[0-9a-f]{8}$/i.test(id) &&
    /^[0-9a-f]{64}$/i.test(tokenHash) &&
    isValidLabel(label) &&
    typeof createdAt === 'number' &&
    Number.isFinite(createdAt);
  return isValid ? { id, label, tokenHash, createdAt } : undefined;
}

function isValidLabel(label: string): boolean {
  // Spreading counts code points rather than UTF-16 units: an emoji that has a length of 2 counts
  // as one character.
  return label !== '' && [...label].length <= MAX_CONTROLLER_LABEL_CHARS;
}

/** The token exists nowhere else than in the answer. */
export async function addPeerController(
  label: string,
  path = getPeerControllerRegistryPath(),
): Promise<{ record: PeerControllerRecord; token: string }> {
  const flat = flattenPeerLabel(label);
  if (!isValidLabel(flat)) {
    throw new PeerControllerError(
      'invalid-label',
      `A controller needs a label of 1 to ${MAX_CONTROLLER_LABEL_CHARS} characters: tarn sessions controllers add --label <name>`,
    );
  }
  const token = `${TOKEN_PREFIX}${randomBytes(32).toString('base64url')}`;
  // Reading, choosing the id and writing happen under one lock. Otherwise two additions at once
  // could both start from the same list, and the later write would drop the other's controller.
  return await withRegistryLock(path, async () => {
    // Has to come before the reading, which may already move the file aside.
    assertWritablePath(path);
    const { controllers } = readForAddition(path);
    // Ids in the file may have capitals, while new ones are in lower case, so both are compared in
    // lower case.
    const ids = new Set(controllers.map(({ id }) => id.toLowerCase()));
    let id: string;
    // Four bytes give the eight hex digits that toValidRecord asks for. So short an id can occur
    // twice, hence the loop.
    do id = randomBytes(4).toString('hex');
    while (ids.has(id));
    const tokenHash = hashControllerToken(token);
    const record = { id, label: flat, tokenHash, createdAt: Date.now() };
    await writeRegistry(path, { ...EMPTY, controllers: [...controllers, record] });
    return { record, token };
  });
}

/** A damaged file is kept for its owner to look at, and its sound entries go on to count. */
function readForAddition(path: string): PeerControllerRegistry {
  try {
    return readPeerControllerRegistryStrictSync(path);
  } catch (error) {
    // A file that couldn't be read at all, for want of rights for example, isn't known to be
    // damaged, so it stays in place and the addition fails.
    if (!(error instanceof PeerControllerError)) throw error;
    // Must be read before the file is moved: afterwards the path would lead to nothing, and the
    // sound entries would be lost to the new list.
    const sound = readPeerControllerRegistrySync(path);
    moveCorruptFileAside(path);
    return sound;
  }
}

export function listPeerControllers(
  path = getPeerControllerRegistryPath(),
): readonly PeerControllerRecord[] {
  // Malformed entries are left out without a word, but a file that is damaged as a whole throws,
  // so that it isn't taken for an empty list.
  return readPeerControllerRegistryStrictSync(path, { skipMalformedEntries: true }).controllers;
}

/** Null when there is none with this id. */
export async function removePeerController(
  id: string,
  path = getPeerControllerRegistryPath(),
): Promise<PeerControllerRecord | null> {
  return await withRegistryLock(path, async () => {
    // Malformed entries don't stand in the way of a removal. They are missing from what is read
    // here, so the write below doesn't keep them either.
    const registry = readPeerControllerRegistryStrictSync(path, { skipMalformedEntries: true });
    const wanted = id.trim().toLowerCase();
    const removed = registry.controllers.find(record => record.id.toLowerCase() === wanted);
    if (!removed) return null;
    // A second entry with the same token would keep it alive.
    const controllers = registry.controllers.filter(
      ({ tokenHash }) => tokenHash !== removed.tokenHash,
    );
    await writeRegistry(path, { schemaVersion: PEER_CONTROLLER_SCHEMA_VERSION, controllers });
    return removed;
  });
}

/** Takes the same time for each token, so that nobody can guess one piece by piece. */
export function matchControllerToken(
  { controllers }: PeerControllerRegistry,
  token: string,
): PeerController | undefined {
  // Text of another shape can't be a token, so it is turned away before anything is hashed.
  if (!isPresentableControllerToken(token)) return undefined;
  const presented = Buffer.from(hashControllerToken(token), 'hex');
  let match: PeerController | undefined;
  for (const { id, label, tokenHash } of controllers) {
    const known = Buffer.from(tokenHash, 'hex');
    // timingSafeEqual throws when the lengths differ, so they are compared first. The loop goes on
    // after a match, so that its duration doesn't tell where in the list the match stood.
    if (known.length === presented.length && timingSafeEqual(known, presented)) {
      match = { id, label };
    }
  }
  return match;
}

export function isPresentableControllerToken(token: string): boolean {
  // 32 random bytes are 256 bits; at 6 bits a character, base64url needs 43 characters without
  // padding. A change to the number of bytes or to the prefix must be made here too.
  return /^tpc_[\w-]{43}$/.test(token);
}

const TOKEN_PREFIX = 'tpc_';

function hashControllerToken(token: string): string {
  // The prefix is hashed along with the rest. Another way of hashing would make every stored token
  // useless.
  return createHash('sha256').update(token).digest('hex');
}

async function withRegistryLock<T>(path: string, change: () => Promise<T>): Promise<T> {
  // Comes first because realpath fails for a folder that doesn't exist. The mode applies only to
  // folders that are created here; one that exists keeps its own.
  await mkdir(dirname(path), { recursive: true, mode: REGISTRY_DIRECTORY_MODE });
  // Two spellings of one folder must lead to one lock.
  return await withFileLock(join(await realpath(dirname(path)), basename(path)), change);
}

async function writeRegistry(path: string, registry: PeerControllerRegistry): Promise<void> {
  // Checked again right before the write, and for a removal this is the only check.
  assertWritablePath(path);
  await atomicWriteJSON(path, registry, {
    mode: REGISTRY_FILE_MODE,
    forceMode: true,
    noFollow: true,
  });
}

function assertWritablePath(path: string): void {
  // lstat describes a link itself and not its target, so even a link to a regular file is refused.
  // A missing file gives undefined instead of an error, since the first addition has to create it.
  const stats = lstatSync(path, { throwIfNoEntry: false });
  if (!stats || stats.isFile()) return;
  throw new PeerControllerError(
    'unsafe-path',
    `${path} is not a regular file; move it aside first.`,
  );
}

const logger = createDebugLogger('PEER_MESSAGING');
