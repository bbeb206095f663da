/*
 * Keeps the attachments of one session as plain files in one directory. The name of a file is its
 * id and its ending gives its type, so there is no index that could disagree with the files. An
 * upload gets a free name, is written to a temporary file and then renamed into place. References
 * in a message are first compared with the files, and later replaced by their content for the
 * agent. Names in progress are held in memory, so they keep apart only calls on the same store
 * object.
 */
import { randomUUID } from 'node:crypto';
import { type Stats, statSync } from 'node:fs';
import { lstat, mkdir, open, readdir, rename, rm, unlink } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { withDurableDirectories } from '@tarn-code/core/sessions/lifecycle/durableDirectory';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { openRegularFile } from '@tarn-code/core/utils/files/regularFile';
import { readText } from '@tarn-code/core/utils/json/members';
import { defineServeError } from '../errors/serveErrors.ts';
import {
  deduplicatedName,
  isTextAttachment,
  isValidAttachmentId,
  kindOfAttachment,
  nameForType,
  safeAttachmentName,
  typeOfAttachment,
} from './attachmentNames.ts';
import {
  isAttemptedReference,
  isSessionAttachmentReference,
  pickReferences,
  type SessionAttachmentReference,
} from './attachmentReferences.ts';

export const MAX_ATTACHMENT_BYTES = 25 * 1024 * 1024;

/** The files that clients have sent into one session. They stay until the session is deleted. */
export class SessionAttachmentStore {
  private readonly directory: string;
  private readonly isNeeded: () => Promise<boolean>;
  /** Names that are being stored or removed right now. */
  private readonly busyNames = new Set<string>();
  /**
   * Set by the first upload. Sweeping again on later ones would delete the temporary files of
   * uploads still under way.
   */
  private hasLookedForRemains = false;

  /** `isNeeded` is asked when the session ends: one that never said anything leaves nothing behind. */
  constructor(directory: string, isNeeded: () => Promise<boolean>) {
    this.directory = directory;
    this.isNeeded = isNeeded;
  }

  /** A RangeError tells that it is too much, a TypeError that it can't be taken as it is. */
  async store(
    bytes: Buffer,
    mimeType: string,
    givenName: string,
  ): Promise<SessionAttachmentReference> {
    // Size and name are checked before the disk is touched, so a refused upload leaves no
    // directory and no reserved name.
    assertSize(bytes.length);
    const safeName = safeAttachmentName(givenName);
    if (safeName === undefined) throw new TypeError('An attachment can not have this name');
    // The type from the client matters only here, for the ending. Everything reported later is
    // derived from the final name.
    const wanted = nameForType(safeName, mimeType);
    if (kindOfAttachment(typeOfAttachment(wanted)) === 'image' && bytes.length === 0) {
      throw new TypeError('Image attachments cannot be empty');
    }
    await this.prepareDirectory();
    const name = await this.reserveName(wanted);
    // Lies in the same directory as the final file, so the rename stays within one file system and
    // readers see the whole file or none.
    const temporary = join(this.directory, `${TEMPORARY_PREFIX}${randomUUID()}`);
    try {
      await this.inDirectory(async () => {
        await writeDurably(temporary, bytes);
        await rename(temporary, join(this.directory, name));
      });
    } catch (error) {
      // An error while cleaning up is dropped, so that the caller gets the one that made the
      // upload fail.
      await rm(temporary, { force: true }).catch(() => {});
      throw error;
    } finally {
      // After the rename the file itself keeps the name taken. After a failure the name is free
      // again.
      this.busyNames.delete(name);
    }
    return describeAttachment(name, bytes.length);
  }

  async list(): Promise<SessionAttachmentReference[]> {
    const references: SessionAttachmentReference[] = [];
    for (const name of (await this.readNames()).sort()) {
      // A file can vanish after the names were read, and a directory can have a valid name. Both
      // are skipped.
      const status = await this.findFile(name);
      if (status) references.push(describeAttachment(name, status.size));
    }
    return references;
  }

  async read(attachmentId: string): Promise<{ data: Buffer; mimeType: string } | undefined> {
    // Has to come before the name is joined to a path. It also hides uploads that are not
    // finished.
    if (!isKnownName(attachmentId)) return undefined;
    try {
      const file = await openRegularFile(join(this.directory, attachmentId));
      try {
        // The `await` inside the object makes sure that the file is closed only after it has been
        // read.
        return { data: await file.readFile(), mimeType: typeOfAttachment(attachmentId) };
      } finally {
        await file.close();
      }
    } catch (error) {
      if (hasErrorCode(error, 'ENOENT')) return undefined;
      throw error;
    }
  }

  async remove(attachmentId: string): Promise<boolean> {
    // A busy name belongs to an upload that is not finished or to another removal, so there is
    // nothing to remove for this call. No `await` may come between this test and the `add`, or two
    // calls could both go on.
    if (!isKnownName(attachmentId) || this.busyNames.has(attachmentId)) return false;
    this.busyNames.add(attachmentId);
    try {
      if (!(await this.findFile(attachmentId))) return false;
      await this.inDirectory(() => unlink(join(this.directory, attachmentId)));
      return true;
    } catch (error) {
      // Something else can delete the file between the look and the `unlink`. That counts as not
      // found, not as a failure.
      if (hasErrorCode(error, 'ENOENT')) return false;
      throw error;
    } finally {
      this.busyNames.delete(attachmentId);
    }
  }

  /** For what a client wants to say: whatever it refers to has to be here. */
  assertReferences(content: readonly unknown[]): void {
    const seen = new Set<string>();
    for (const block of content) {
      if (!isAttemptedReference(block)) continue;
      // A block with an `attachmentId` but wrong fields is refused here, where one without it is
      // passed over as content.
      if (!isSessionAttachmentReference(block)) {
        throw new SessionAttachmentReferenceError('Invalid session attachment reference');
      }
      const { attachmentId } = block;
      if (seen.has(attachmentId)) {
        throw new SessionAttachmentReferenceError(
          `Session attachment referenced more than once: ${attachmentId}`,
        );
      }
      seen.add(attachmentId);
      this.assertStored(block);
    }
  }

  /**
   * For the agent, which gets the files themselves. One that was removed since the message was accepted,
   * or can't be read, is left out, and the model is told so.
   */
  async resolveContentDegrading(
    content: readonly unknown[],
  ): Promise<{ blocks: unknown[]; references: SessionAttachmentReference[] }> {
    const blocks: unknown[] = [];
    const references: SessionAttachmentReference[] = [];
    let isDegraded = false;
    for (const block of content) {
      if (!isSessionAttachmentReference(block)) {
        blocks.push(block);
        continue;
      }
      // An error while reading counts the same as a missing file, so one bad file does not stop
      // the whole message.
      const resolved = await this.resolve(block).catch(() => undefined);
      if (resolved) {
        blocks.push(resolved);
        references.push(...pickReferences([block]));
      } else isDegraded = true;
    }
    return { blocks: isDegraded ? withAttachmentDegradationMarker(blocks) : blocks, references };
  }

  /** The session is not live any more. */
  async close(): Promise<void> {
    // Takes everything in the directory, temporary files included. If `isNeeded` fails, nothing is
    // deleted and the error goes to the caller.
    if (!(await this.isNeeded())) await rm(this.directory, { recursive: true, force: true });
  }

  private assertStored({ type, attachmentId, mimeType, size }: SessionAttachmentReference): void {
    // Uses the synchronous call so that `assertReferences` can throw directly, without a promise.
    // A missing file gives `undefined`.
    const status = isKnownName(attachmentId)
      ? statSync(join(this.directory, attachmentId), { throwIfNoEntry: false })
      : undefined;
    const stored = status?.isFile() ? describeAttachment(attachmentId, status.size) : undefined;
    // All that the client claims must equal what the store would say itself. For "x.txt" with 3
    // bytes, a reference with the size 4 is refused like one to a missing file.
    if (stored?.size === size && stored.mimeType === mimeType && stored.type === type) return;
    throw new SessionAttachmentReferenceError(
      `Unknown or unavailable session attachment: ${attachmentId}`,
      'session_attachment_gone',
    );
  }

  private async resolve(reference: SessionAttachmentReference): Promise<object | undefined> {
    const { attachmentId, type } = reference;
    const stored = await this.read(attachmentId);
    if (!stored) return undefined;
    // The type sent on is the one derived from the name, not the one in the reference.
    const { data, mimeType } = stored;
    if (type === 'image') return { type, data: data.toString('base64'), mimeType };
    const content = isTextAttachment(data, mimeType)
      ? { text: data.toString('utf8') }
      : { blob: data.toString('base64') };
    const uri = `attachment:///${encodeURIComponent(attachmentId)}`;
    return { type, resource: { uri, mimeType, ...content } };
  }

  private async prepareDirectory(): Promise<void> {
    // Does nothing if the directory is there. A new one is open to its owner only.
    await mkdir(this.directory, { recursive: true, mode: 0o700 });
    if (this.hasLookedForRemains) return;
    this.hasLookedForRemains = true;
    // Of a daemon that was killed while it stored something.
    for (const name of await readdir(this.directory)) {
      if (name.startsWith(TEMPORARY_PREFIX)) await rm(join(this.directory, name), { force: true });
    }
  }

  private async reserveName(wanted: string): Promise<string> {
    // Names in progress count too: with 498 files and two uploads under way, the next one is
    // refused.
    if ((await this.readNames()).length + this.busyNames.size >= MAX_ATTACHMENTS) {
      throw new RangeError(
        `The session has ${MAX_ATTACHMENTS} attachments already. Remove some of them first.`,
      );
    }
    for (let count = 0; ; count++) {
      const name = deduplicatedName(wanted, count);
      // Test and `add` run without an `await` between them, so two uploads at once can't get the
      // same name. The later one goes on to the next number.
      if (this.busyNames.has(name)) continue;
      this.busyNames.add(name);
      // The file system is asked, because on some of them letters of either case mean the same file.
      const isTaken = await lstat(join(this.directory, name)).then(
        () => true,
        () => false,
      );
      // The name is returned while still reserved. The caller has to release it, as `store` does
      // in its `finally`.
      if (!isTaken) return name;
      this.busyNames.delete(name);
    }
  }

  private async readNames(): Promise<string[]> {
    try {
      return (await readdir(this.directory)).filter(isKnownName);
    } catch (error) {
      // Before the first upload there is no directory, which means no attachments.
      if (hasErrorCode(error, 'ENOENT')) return [];
      throw error;
    }
  }

  private async findFile(name: string): Promise<Stats | undefined> {
    // A symbolic link is not followed and so is no file here. Any error counts as not found.
    const status = await lstat(join(this.directory, name)).catch(() => undefined);
    return status?.isFile() ? status : undefined;
  }

  private inDirectory<Result>(work: () => Promise<Result>): Promise<Result> {
    const folders = [dirname(this.directory), this.directory];
    return withDurableDirectories(folders, work, 'Session attachment parent directory changed.');
  }
}

export function assertSize(bytes: number): void {
  // Exactly 25 MiB, which is 26,214,400 bytes, is still accepted.
  if (bytes <= MAX_ATTACHMENT_BYTES) return;
  throw new RangeError(`An attachment can have at most ${MAX_ATTACHMENT_BYTES / 1024 / 1024} MiB`);
}

/** Put behind the last text of a message from which something is missing. */
export const SESSION_ATTACHMENT_UNAVAILABLE_TEXT = '[Some attachments are no longer available.]';

export function withAttachmentDegradationMarker(blocks: readonly unknown[]): unknown[] {
  const index = blocks.findLastIndex(isTextBlock);
  // Without any text block the index is -1 and `last` is undefined, so the marker becomes a block
  // of its own at the end.
  const last = blocks[index];
  if (!isTextBlock(last)) {
    return [...blocks, { type: 'text', text: SESSION_ATTACHMENT_UNAVAILABLE_TEXT }];
  }
  // Makes it harmless to call this twice on the same message.
  if (last.text.endsWith(SESSION_ATTACHMENT_UNAVAILABLE_TEXT)) return [...blocks];
  const text = `${last.text}\n${SESSION_ATTACHMENT_UNAVAILABLE_TEXT}`;
  // Both the array and the block are copied, so the message that was passed in stays unchanged.
  return blocks.with(index, { ...last, text });
}

function isTextBlock(block: unknown): block is { type: 'text'; text: string } {
  return readText(block, 'type') === 'text' && readText(block, 'text') !== undefined;
}

function describeAttachment(attachmentId: string, size: number): SessionAttachmentReference {
  const mimeType = typeOfAttachment(attachmentId);
  const type = kindOfAttachment(mimeType);
  // An empty file with the ending of a picture is none.
  return { type: size > 0 ? type : 'resource', attachmentId, mimeType, size };
}

function isKnownName(name: string): boolean {
  // Temporary names follow the rules for ids, so they have to be ruled out separately.
  return isValidAttachmentId(name) && !name.startsWith(TEMPORARY_PREFIX);
}

async function writeDurably(path: string, bytes: Buffer): Promise<void> {
  // The flag `wx` fails if the path exists, so no file is ever overwritten here.
  const file = await open(path, 'wx', 0o600);
  try {
    await file.writeFile(bytes);
    // Has to be done before the rename, or a crash could leave the final name on content that
    // never reached the disk.
    await file.sync();
  } finally {
    await file.close();
  }
}

/**
 * The status is 400 for a malformed or repeated reference. With the code `session_attachment_gone`
 * the later spread replaces it by 410.
 */
export class SessionAttachmentReferenceError extends defineServeError(
  {
    name: 'SessionAttachmentReferenceError',
    status: 400,
    code: 'invalid_session_attachment_reference',
  },
  (message: string, code?: 'session_attachment_gone') => ({
    message,
    fields: {},
    code,
    ...(code && { status: 410 }),
  }),
) {}

/**
 * Writing, sweeping and hiding all rely on this one prefix. If it changes, remains with the old
 * one are no longer swept and show up as attachments.
 */
const TEMPORARY_PREFIX = '~upload-';
const MAX_ATTACHMENTS = 500;
