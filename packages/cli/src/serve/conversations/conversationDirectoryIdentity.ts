/**
 * Which folder a conversation has, whatever stands under its path. Other programs may replace, move or link
 * it at any time, so it is compared before each use and never trusted from earlier.
 */
import { createHash } from 'node:crypto';
import type { BigIntStats } from 'node:fs';
import { lstat, mkdir, realpath } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { hasVerifiableInode } from '@tarn-code/core/utils/files/fileIdentity';
import { foldCase } from '@tarn-code/core/utils/paths/paths';

/** In digits, since they may be larger than a number holds. */
export interface FolderObject {
  device: string;
  /** "0" where the file system numbers no files. */
  inode: string;
  /**
   * Decides whether the inode takes part in comparisons at all.
   */
  inodeVerifiable: boolean;
}

export interface ConversationRootIdentity extends FolderObject {
  configuredRoot: string;
  /**
   * The path with links in its parent folders resolved; conversation folders are built upon it.
   */
  canonicalRoot: string;
}

export interface ConversationDirectoryIdentity extends FolderObject {
  storageSessionId: string;
  name: string;
  canonicalPath: string;
  root: ConversationRootIdentity;
}

/** "child": this conversation can't go on. "root": none can. */
export type IdentityScope = 'root' | 'child';

export type IdentityReason =
  | ('not_directory' | 'wrong_owner' | 'wrong_mode' | 'identity_changed')
  | ('canonical_path_changed' | 'unexpected_identity' | 'io_error' | 'not_empty');

export class ConversationDirectoryIdentityError extends Error {
  override readonly name = 'ConversationDirectoryIdentityError';
  readonly scope: IdentityScope;
  readonly reason: IdentityReason;

  constructor(scope: IdentityScope, reason: IdentityReason, cause?: unknown) {
    // Without a cause no options are passed, so the error has no "cause" property that is merely
    // undefined.
    const options = cause === undefined ? undefined : { cause };
    super(`Conversation ${scope} identity validation failed: ${reason}`, options);
    this.scope = scope;
    this.reason = reason;
  }
}

/** No other user has a say in what lies there. */
export async function createConversationRootIdentity(
  configuredRoot: string,
): Promise<ConversationRootIdentity> {
  try {
    // The mode applies only to folders made here. One that exists already is accepted by mkdir as
    // it is, and its owner and mode are checked below.
    await mkdir(configuredRoot, { recursive: true, mode: 0o700 });
  } catch (cause) {
    // Throws the more exact reason if there is one, such as "not_directory" when a file stands
    // there. Otherwise the error of mkdir is told.
    await inspectFolder(configuredRoot, 'root');
    throw new ConversationDirectoryIdentityError('root', 'io_error', cause);
  }
  const configured = await inspectFolder(configuredRoot, 'root');
  const canonicalRoot = await runInScope('root', () => realpath(configuredRoot));
  const canonical = await inspectFolder(canonicalRoot, 'root');
  // Both paths must lead to one object, or something was exchanged between the two looks.
  assertSameObject(configured, canonical, 'root');
  return { configuredRoot, canonicalRoot, ...canonical };
}

/**
 * Checks the object under both paths and that the configured one still resolves to the same place.
 * A moved parent link is noticed even if each folder by itself looks right.
 */
export async function revalidateConversationRootIdentity(
  root: ConversationRootIdentity,
): Promise<ConversationRootIdentity> {
  assertSameObject(await inspectFolder(root.configuredRoot, 'root'), root, 'root');
  const canonicalRoot = await runInScope('root', () => realpath(root.configuredRoot));
  if (!isSamePath(canonicalRoot, root.canonicalRoot)) {
    throw new ConversationDirectoryIdentityError('root', 'canonical_path_changed');
  }
  assertSameObject(await inspectFolder(root.canonicalRoot, 'root'), root, 'root');
  return root;
}

/**
 * The candidate must be one of the two known paths of the root and also the same object. Another
 * path to the same folder is refused.
 */
export async function assertExactConversationRootIdentity(
  root: ConversationRootIdentity,
  candidate: string,
): Promise<ConversationRootIdentity> {
  await revalidateConversationRootIdentity(root);
  const path = resolve(candidate);
  const isNamed = [root.configuredRoot, root.canonicalRoot].some(each => isSamePath(each, path));
  if (!isNamed || !isSameObject(await inspectFolder(path, 'root'), root)) {
    throw new ConversationDirectoryIdentityError('root', 'unexpected_identity');
  }
  return root;
}

export async function materializeConversationDirectoryIdentity(
  root: ConversationRootIdentity,
  storageSessionId: string,
): Promise<{ identity: ConversationDirectoryIdentity; created: boolean }> {
  await revalidateConversationRootIdentity(root);
  const name = getConversationDirectoryName(storageSessionId);
  let created = true;
  try {
    // Not recursive, so that an existing folder shows itself by EEXIST and a missing root isn't
    // made anew.
    await mkdir(join(root.canonicalRoot, name), { mode: 0o700 });
  } catch (cause) {
    if (!hasErrorCode(cause, 'EEXIST')) {
      throw new ConversationDirectoryIdentityError('child', 'io_error', cause);
    }
    created = false;
  }
  // An existing folder is accepted only after the same checks as a new one. If it vanished since
  // mkdir, nothing is found and the identity counts as changed.
  const identity = await inspectConversationDirectory(root, storageSessionId, name);
  if (identity) return { identity, created };
  throw new ConversationDirectoryIdentityError('child', 'identity_changed');
}

/** Nothing when there is no such folder. */
export async function inspectConversationDirectory(
  root: ConversationRootIdentity,
  storageSessionId: string,
  name: string,
): Promise<ConversationDirectoryIdentity | undefined> {
  const canonicalPath = join(root.canonicalRoot, name);
  try {
    const object = await inspectFolder(canonicalPath, 'child');
    return { storageSessionId, name, canonicalPath, root, ...object };
  } catch (error) {
    // Only failed file system calls carry a cause. A folder with a wrong owner or mode has none
    // and is thrown on, not taken for a missing one.
    const { cause } = error as ConversationDirectoryIdentityError;
    if (hasErrorCode(cause, 'ENOENT')) return undefined;
    throw error;
  }
}

/** Short, and the same for all spellings of an id. */
export function getConversationDirectoryName(storageSessionId: string): string {
  const id = storageSessionId.toLowerCase();
  // 32 hex digits are 128 bits of the hash. Folders are found again by this name alone, so another
  // way of computing it would lose the existing ones.
  return createHash('sha256').update(id).digest('hex').slice(0, 32);
}

/** Where the folder waits until the conversation is deleted for good. */
export function getStagedDirectoryName(storageSessionId: string): string {
  // The prefix keeps it apart from the hex names of folders in use.
  return `.deleting-${getConversationDirectoryName(storageSessionId)}`;
}

/**
 * Stricter than comparing objects: the folder must also have its expected name and path, under the
 * same configured root.
 */
export function hasExpectedDirectoryIdentity(
  identity: ConversationDirectoryIdentity,
  expected: ConversationDirectoryIdentity,
): boolean {
  return (
    isSameConversationDirectoryObject(identity, expected) &&
    identity.name === expected.name &&
    isSamePath(identity.canonicalPath, expected.canonicalPath) &&
    isSamePath(identity.root.configuredRoot, expected.root.configuredRoot)
  );
}

/** Also under another name: while it is set aside, for instance. */
export function isSameConversationDirectoryObject(
  identity: ConversationDirectoryIdentity,
  expected: ConversationDirectoryIdentity,
): boolean {
  return (
    identity.storageSessionId === expected.storageSessionId &&
    isSameObject(identity, expected) &&
    isSamePath(identity.root.canonicalRoot, expected.root.canonicalRoot) &&
    isSameObject(identity.root, expected.root)
  );
}

/**
 * Without verifiable inodes only the device is compared, so two folders of one device count as the
 * same. With them, inodes "12" and "13" differ even on one device.
 */
export function isSameObject(one: FolderObject, other: FolderObject): boolean {
  return (
    one.device === other.device &&
    one.inodeVerifiable === other.inodeVerifiable &&
    (!one.inodeVerifiable || one.inode === other.inode)
  );
}

function isSamePath(one: string, other: string): boolean {
  return foldCase(one) === foldCase(other);
}

function assertSameObject(found: FolderObject, expected: FolderObject, scope: IdentityScope): void {
  if (isSameObject(found, expected)) return;
  throw new ConversationDirectoryIdentityError(scope, 'identity_changed');
}

async function inspectFolder(path: string, scope: IdentityScope): Promise<FolderObject> {
  // Uses lstat, so a link in place of the folder is seen as a link and refused as "not_directory".
  const status = await runInScope(scope, () => lstat(path, { bigint: true }));
  validateDirectoryStats(status, scope);
  const { dev, ino } = status;
  return { device: `${dev}`, inode: `${ino}`, inodeVerifiable: hasVerifiableInode(ino) };
}

function validateDirectoryStats(status: BigIntStats, scope: IdentityScope): void {
  const fail = (reason: IdentityReason) => new ConversationDirectoryIdentityError(scope, reason);
  if (!status.isDirectory()) throw fail('not_directory');
  // Windows keeps the folders of a user to him by other means.
  if (process.platform === 'win32') return;
  if (status.uid !== BigInt(process.getuid?.() ?? 0)) throw fail('wrong_owner');
  // No rights for group or others: 0o700 passes, while 0o750 leaves 0o050 and is refused.
  if ((status.mode & 0o077n) !== 0n) throw fail('wrong_mode');
}

/**
 * Turns any failure into an "io_error" of the given scope and keeps the original as its cause,
 * from which a missing folder is recognised later.
 */
async function runInScope<Result>(
  scope: IdentityScope,
  run: () => Promise<Result>,
): Promise<Result> {
  try {
    return await run();
  } catch (cause) {
    throw new ConversationDirectoryIdentityError(scope, 'io_error', cause);
  }
}
