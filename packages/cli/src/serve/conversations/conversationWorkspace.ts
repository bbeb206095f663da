/** Makes, looks at, sets aside and removes the folders of conversations, each only if it is the right one. */
import { readdir, rename, rm, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { withDurableDirectories } from '@tarn-code/core/sessions/lifecycle/durableDirectory';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import {
  assertExactConversationRootIdentity,
  type ConversationDirectoryIdentity,
  ConversationDirectoryIdentityError,
  type ConversationRootIdentity,
  createConversationRootIdentity,
  type FolderObject,
  getConversationDirectoryName,
  getStagedDirectoryName,
  hasExpectedDirectoryIdentity,
  type IdentityReason,
  inspectConversationDirectory,
  isSameConversationDirectoryObject,
  materializeConversationDirectoryIdentity,
  revalidateConversationRootIdentity,
} from './conversationDirectoryIdentity.ts';

/**
 * Given back as a status, not thrown, so that callers can go on with other conversations.
 */
export interface CompromisedDirectory {
  status: 'compromised';
  error: ConversationDirectoryIdentityError;
}

type Found<Status extends string> = { status: Status; identity: ConversationDirectoryIdentity };

export type InspectedDirectory = Found<'ready'> | { status: 'missing' } | CompromisedDirectory;
/**
 * `created` and `recreated` differ only in whether the caller passed an expected folder; `ready`
 * means that one was there.
 */
export type EnsuredDirectory = Found<'ready' | 'created' | 'recreated'> | CompromisedDirectory;
/**
 * `normal` and `staged` are one folder under two names: its own, and the one it bears while it is
 * set aside for deletion.
 */
export type DeletionPaths =
  Found<'normal' | 'staged'> | { status: 'absent' } | CompromisedDirectory;

/** Callers keep others from working with the same conversation meanwhile. */
export class ConversationWorkspace {
  readonly root: ConversationRootIdentity;

  constructor(root: ConversationRootIdentity) {
    this.root = root;
  }

  static async open(path: string): Promise<ConversationWorkspace> {
    return new ConversationWorkspace(await createConversationRootIdentity(path));
  }

  assertExactRoot(path: string): Promise<ConversationRootIdentity> {
    return assertExactConversationRootIdentity(this.root, path);
  }

  /** For a new conversation, whose folder has to be empty. */
  async prepareStandaloneDirectory(
    id: string,
  ): Promise<{ identity: ConversationDirectoryIdentity; created: boolean }> {
    const made = await materializeConversationDirectoryIdentity(this.root, id);
    // Looked at again, against the identity just obtained, so that a folder exchanged since then
    // isn't taken for the new one.
    const found = await this.inspectStandaloneDirectory(id, made.identity);
    if (found.status !== 'ready') throw childError('identity_changed');
    // The folder was there a moment ago, so ENOENT means that it has changed, not that reading
    // failed.
    const entries = await readdir(made.identity.canonicalPath).catch(cause => {
      throw childError(hasErrorCode(cause, 'ENOENT') ? 'identity_changed' : 'io_error', cause);
    });
    // `materializeConversationDirectoryIdentity` may also give back a folder that existed before
    // (`created` is false), and that one can have files in it.
    if (entries.length > 0) throw childError('not_empty');
    return made;
  }

  /**
   * Looks under the normal name only: a staged folder counts as missing here. Without `expected`,
   * a folder that passes the inspection is `ready`, whichever it is.
   */
  inspectStandaloneDirectory(
    id: string,
    expected?: ConversationDirectoryIdentity,
  ): Promise<InspectedDirectory> {
    return reportChildErrors(async () => {
      const identity = await this.inspect(id, getConversationDirectoryName(id));
      if (!identity) return { status: 'missing' };
      if (expected && !hasExpectedDirectoryIdentity(identity, expected)) {
        throw childError('unexpected_identity');
      }
      return { status: 'ready', identity };
    });
  }

  /** `expected` is the folder that the conversation has had. One that is gone is made anew, and empty. */
  async ensureStandaloneDirectory(
    id: string,
    expected?: ConversationDirectoryIdentity,
  ): Promise<EnsuredDirectory> {
    // Only a missing folder is made. A compromised one goes back to the caller as it is, and
    // nothing is put in its place.
    const found = await this.inspectStandaloneDirectory(id, expected);
    if (found.status !== 'missing') return found;
    return reportChildErrors(async () => {
      const { identity, created } = await materializeConversationDirectoryIdentity(this.root, id);
      if (created) return { status: expected ? 'recreated' : 'created', identity };
      // Somebody made the folder between the two steps. It has to pass the same check against
      // `expected` as one found at first; if it is gone again by now, that is reported as a
      // change.
      const other = await this.inspectStandaloneDirectory(id, expected);
      if (other.status === 'missing') throw childError('identity_changed');
      return other;
    });
  }

  inspectStandaloneDeletionPaths(
    id: string,
    expected?: ConversationDirectoryIdentity,
  ): Promise<DeletionPaths> {
    return reportChildErrors(async () => {
      const normal = await this.inspect(id, getConversationDirectoryName(id));
      const staged = await this.inspect(id, getStagedDirectoryName(id));
      // With both names taken, nothing here tells which folder is the conversation's, so neither
      // is chosen.
      if (normal && staged) throw childError('unexpected_identity');
      const identity = normal ?? staged;
      if (!identity) return { status: 'absent' };
      // A staged folder has another name and path than `expected`, so what is compared is the
      // object, not where it lies.
      if (expected && !isSameConversationDirectoryObject(identity, expected)) {
        throw childError('unexpected_identity');
      }
      return { status: normal ? 'normal' : 'staged', identity };
    });
  }

  /** From what the journal has noted of the folder. */
  async createStandaloneDeletionExpectation(
    id: string,
    recorded: FolderObject,
  ): Promise<ConversationDirectoryIdentity> {
    // An inode of '0' stands for one that can't be verified, and the flag has to agree. With inode
    // '0' and the flag true, the comparison is true !== false, and the record is refused.
    if (recorded.inodeVerifiable !== (recorded.inode !== '0'))
      throw childError('unexpected_identity');
    // The path is built from the root as it is now and from the normal name. The folder itself
    // isn't looked at, so this also works when it is staged or gone already.
    const root = await revalidateConversationRootIdentity(this.root);
    const name = getConversationDirectoryName(id);
    const { device, inode, inodeVerifiable } = recorded;
    const canonicalPath = join(root.canonicalRoot, name);
    return { root, storageSessionId: id, name, canonicalPath, device, inode, inodeVerifiable };
  }

  stageStandaloneDirectory(
    id: string,
    expected: ConversationDirectoryIdentity,
  ): Promise<ConversationDirectoryIdentity> {
    return this.move(id, expected, 'normal', getStagedDirectoryName(id));
  }

  restoreStagedStandaloneDirectory(
    id: string,
    expected: ConversationDirectoryIdentity,
  ): Promise<ConversationDirectoryIdentity> {
    return this.move(id, expected, 'staged', getConversationDirectoryName(id));
  }

  /**
   * Only a staged folder is removed; one under its normal name fails with `identity_changed`.
   */
  async removeStagedStandaloneDirectory(
    id: string,
    expected: ConversationDirectoryIdentity,
  ): Promise<void> {
    const staged = await this.requirePaths(id, expected, 'staged');
    // Checked once more right before the removal, which is recursive and can't be undone.
    await this.assertIsAt(id, staged, staged.name);
    // Without `force`, a folder that has vanished meanwhile is an error and doesn't pass for a
    // removal.
    await this.flush(() => rm(staged.canonicalPath, { recursive: true, maxRetries: 3 }));
  }

  /** For a conversation that has not come to be. False when there is something in the folder. */
  async discardEmptyConversationDirectory(id: string): Promise<boolean> {
    const identity = await this.inspect(id, getConversationDirectoryName(id));
    // No folder also gives false: true means that this call removed one.
    if (!identity) return false;
    try {
      // `rmdir` refuses a folder with something in it, so there is no gap between a check for
      // emptiness and the removal. Some systems report that case as EEXIST instead of ENOTEMPTY.
      await rmdir(identity.canonicalPath);
    } catch (error) {
      if (hasErrorCode(error, 'ENOENT', 'ENOTEMPTY', 'EEXIST')) return false;
      throw error;
    }
    await revalidateConversationRootIdentity(this.root);
    return true;
  }

  /** What was renamed or removed stays so after a power cut. */
  async confirmStandaloneRootDurability(): Promise<void> {
    await revalidateConversationRootIdentity(this.root);
    // There is no work of its own here; what counts is what the wrapper does for the root, for
    // renames and removals made earlier.
    await this.flush(async () => {});
  }

  /**
   * The root is checked before each look at a folder in it, because a path below an exchanged root
   * would lead to somebody else's folder.
   */
  private async inspect(id: string, name: string) {
    await revalidateConversationRootIdentity(this.root);
    return inspectConversationDirectory(this.root, id, name);
  }

  /**
   * Staging and restoring are the same rename in opposite directions. The identity given back has
   * the new name and path, so later steps have to use it and not the one passed in.
   */
  private async move(
    id: string,
    expected: ConversationDirectoryIdentity,
    from: 'normal' | 'staged',
    name: string,
  ): Promise<ConversationDirectoryIdentity> {
    // This also rules out a folder under the target name, since both at once are compromised. It
    // matters because on POSIX systems a rename may replace an empty folder silently.
    const identity = await this.requirePaths(id, expected, from);
    const { canonicalRoot } = await revalidateConversationRootIdentity(this.root);
    return this.flush(async () => {
      await rename(identity.canonicalPath, join(canonicalRoot, name));
      // Confirms that the object now under the new name is the one that was checked before the
      // rename.
      return this.assertIsAt(id, identity, name);
    });
  }

  /**
   * Turns the statuses into errors, for steps that can't go on otherwise. Staging a folder twice,
   * for instance, finds `staged` where `normal` is wanted and fails with `identity_changed`.
   */
  private async requirePaths(
    id: string,
    expected: ConversationDirectoryIdentity,
    status: 'normal' | 'staged',
  ): Promise<ConversationDirectoryIdentity> {
    const paths = await this.inspectStandaloneDeletionPaths(id, expected);
    if (paths.status === 'compromised') throw paths.error;
    if (paths.status !== status) throw childError('identity_changed');
    return paths.identity;
  }

  private async assertIsAt(
    id: string,
    expected: ConversationDirectoryIdentity,
    name: string,
  ): Promise<ConversationDirectoryIdentity> {
    const identity = await this.inspect(id, name);
    if (identity && isSameConversationDirectoryObject(identity, expected)) return identity;
    throw childError('identity_changed');
  }

  /**
   * Conversation folders are entries of the root, so a rename or removal changes the root, and
   * that is the directory to make durable.
   */
  private flush<Result>(work: () => Promise<Result>): Promise<Result> {
    return withDurableDirectories([this.root.canonicalRoot], work);
  }
}

/** One folder that can't be trusted concerns one conversation; with the root, it concerns all. */
async function reportChildErrors<Result>(
  run: () => Promise<Result | CompromisedDirectory>,
): Promise<Result | CompromisedDirectory> {
  try {
    // The `await` is needed: without it a rejection would pass by this `catch`.
    return await run();
  } catch (error) {
    if (!(error instanceof ConversationDirectoryIdentityError) || error.scope !== 'child')
      throw error;
    return { status: 'compromised', error };
  }
}

function childError(reason: IdentityReason, cause?: unknown): ConversationDirectoryIdentityError {
  return new ConversationDirectoryIdentityError('child', reason, cause);
}
