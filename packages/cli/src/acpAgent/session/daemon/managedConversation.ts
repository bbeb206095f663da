import type { BigIntStats } from 'node:fs';
import { lstat, realpath } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { RequestError } from '@agentclientprotocol/sdk';
import { SESSION_META_KEYS } from '@tarn-code/acp-bridge/protocol/metaKeys';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage, hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { invalidParams } from '../../requestErrors.ts';

/** A folder as the daemon has made it. Another one under the same name is not it. */
interface FolderIdentity {
  canonicalPath: string;
  /** In digits: they may be too large for a number. */
  device: string;
  inode: string;
}

export interface ManagedConversationExpectation {
  canonicalSessionId: string;
  root: FolderIdentity;
  child: FolderIdentity & { name: string };
}

/** What the session does by itself, and does not do before it is let go. */
interface ManagedSession {
  id: string;
  /** It may have gone elsewhere. */
  getTargetDir(): string;
  /** Once. */
  activate(): Promise<void>;
  /** Each time: it may have got something to do meanwhile. */
  goOn(): void;
}

/**
 * A session with a folder of its own that the daemon looks after. It does nothing until the daemon
 * has made sure that both mean the same folder.
 */
export class ManagedConversation {
  private readonly session: ManagedSession;
  private expectation: ManagedConversationExpectation;
  private state: 'pending' | 'committed' | 'released' = 'pending';
  private activation: Promise<void> | undefined;

  constructor(session: ManagedSession, expectation: ManagedConversationExpectation) {
    this.session = session;
    this.expectation = expectation;
  }

  /** Nothing happens by itself yet. */
  get isHeld(): boolean {
    return this.state !== 'released';
  }

  /** The daemon loads the session anew. Another folder is possible only when it has let go of this one. */
  expectAgain(expectation: ManagedConversationExpectation): void {
    const isSame = isDeepStrictEqual(expectation, this.expectation);
    const isOurs = expectation.canonicalSessionId === this.session.id;
    if (!isOurs || (!isSame && this.state !== 'released')) throw managedConversationBindingError();
    this.expectation = expectation;
    this.state = 'pending';
  }

  async commit(expectation: ManagedConversationExpectation): Promise<void> {
    this.assertSame(expectation);
    if (this.state !== 'pending') return;
    await this.assertIdentity();
    this.state = 'committed';
  }

  /** From now on the session may work. */
  async release(expectation: ManagedConversationExpectation): Promise<void> {
    this.assertSame(expectation);
    if (this.state === 'released') return;
    if (this.state === 'committed') await this.assertIdentity();
    // It may have been loaded anew meanwhile.
    if (this.state === 'pending') throw managedConversationBindingError();
    this.state = 'released';
    const { id, activate, goOn } = this.session;
    this.activation ??= activate().catch(error =>
      logger.warn(
        `Managed conversation release callback failed [session ${id}]: ${getErrorMessage(error)}`,
      ),
    );
    await this.activation;
    goOn();
  }

  /** Before each turn: the folder may have been replaced meanwhile. */
  async assertReady(): Promise<void> {
    if (this.state !== 'released') throw managedConversationBindingError();
    await this.assertIdentity();
  }

  private assertSame(expectation: ManagedConversationExpectation): void {
    if (!isDeepStrictEqual(expectation, this.expectation)) throw managedConversationBindingError();
  }

  private assertIdentity(): Promise<void> {
    const { id, getTargetDir } = this.session;
    return assertConversationFolder(this.expectation, id, getTargetDir());
  }
}

/** Also before anything in the folder is read: it may be gone, or another one by now. */
export async function assertConversationFolder(
  { canonicalSessionId, root, child }: ManagedConversationExpectation,
  sessionId: string,
  targetDir: string,
): Promise<void> {
  const isOurs =
    canonicalSessionId === sessionId &&
    child.name === basename(child.canonicalPath) &&
    root.canonicalPath === dirname(child.canonicalPath) &&
    child.canonicalPath === targetDir;
  if (!isOurs) throw managedConversationBindingError();
  await assertFolderIdentity(root);
  await assertFolderIdentity(child);
}

/** Nothing when the session has no such folder. */
export function readManagedConversation(meta: unknown): ManagedConversationExpectation | undefined {
  const given = readMember(meta, SESSION_META_KEYS.managedConversation);
  return given === undefined || given === null ? undefined : readExpectation(given);
}

export function readExpectation(given: unknown): ManagedConversationExpectation {
  const root = readIdentity(readMember(given, 'root'));
  const child = readIdentity(readMember(given, 'child'));
  const name = readText(readMember(given, 'child'), 'name');
  const canonicalSessionId = readText(given, 'canonicalSessionId');
  if (!root || !child || !name || !canonicalSessionId) throw managedConversationBindingError();
  return { canonicalSessionId, root, child: { name, ...child } };
}

function readIdentity(given: unknown): FolderIdentity | undefined {
  if (!isRecord(given)) return undefined;
  const { canonicalPath } = given;
  const [device, inode] = [given['device'], given['inode']].map(readDigits);
  return typeof canonicalPath === 'string' && device && inode
    ? { canonicalPath, device, inode }
    : undefined;
}

/** A number that has lost its last digits would fit another folder, too. */
function readDigits(value: unknown): string | undefined {
  if (typeof value === 'number') return Number.isSafeInteger(value) ? String(value) : undefined;
  return typeof value === 'string' && /^\d+$/.test(value) ? value : undefined;
}

async function assertFolderIdentity({
  canonicalPath,
  device,
  inode,
}: FolderIdentity): Promise<void> {
  let status: BigIntStats;
  let place: string;
  try {
    status = await lstat(canonicalPath, { bigint: true });
    place = status.isSymbolicLink() ? '' : await realpath(canonicalPath);
  } catch (error) {
    throw managedConversationDirectoryError(hasErrorCode(error, 'ENOENT', 'ENOTDIR'));
  }
  // Behind a link the session would work elsewhere, so it is bound to no folder of ours any more.
  if (place !== canonicalPath) throw managedConversationBindingError();
  const isSame = String(status.dev) === device && String(status.ino) === inode;
  if (!isSame || !status.isDirectory()) throw managedConversationDirectoryError(false);
}

function managedConversationDirectoryError(isMissing: boolean): Error {
  return isMissing
    ? new RequestError(-32004, 'The standalone working directory is missing.', {
        errorKind: 'working_directory_missing',
      })
    : new RequestError(-32004, 'The standalone working directory identity is compromised.', {
        errorKind: 'working_directory_compromised',
      });
}

export function managedConversationBindingError(): Error {
  return invalidParams('The session is not bound to the folder of its conversation.', {
    errorKind: 'conversation_binding',
  });
}

const logger = createDebugLogger('ACP');
