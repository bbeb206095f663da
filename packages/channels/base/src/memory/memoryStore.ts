/*
 * Keeps the facts of one chat and thread in a JSON file whose name is derived from the target.
 * Reading falls back to an older text file while there is no JSON file. Each change takes the file
 * lock, loads the document afresh, alters it in memory and writes it back as a whole, but only if
 * something changed. An error on the way therefore leaves the file as it was, and changes of other
 * processes are built upon and not overwritten.
 */
import { createHash, randomBytes } from 'node:crypto';
import { mkdir, readFile, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { atomicWriteFile } from '@tarn-code/core/utils/files/atomicWrite';
import { withFileLock } from '@tarn-code/core/utils/files/fileLock';
import { findSecret } from '@tarn-code/core/utils/text/secretPatterns';
import type { SessionTarget } from '../routing/sessionTarget.ts';
import { parseLegacyChannelMemory } from './legacyMemory.ts';
import {
  assertEntryCount,
  createChannelMemoryEntry,
  type MemoryDocument,
  type MemoryEntry,
  normalizeMemoryText,
  parseDocumentValue,
} from './memoryDocument.ts';

/** The memory of one chat and thread. What another process has changed meanwhile stays. */
export class ChannelMemoryStore {
  readonly path: string;
  /** One fact on each line. Read until the first change makes a document of it. */
  private readonly legacyPath: string;

  /** The folder is that of a workspace: `getWorkspaceChannelsFolder`. */
  constructor(folder: string, { channelName, chatId, threadId }: SessionTarget) {
    // JSON keeps the parts apart, so that "ab" and "c" don't give the same name as "a" and "bc".
    // Any change of the order or form gives other names, under which existing files are not found.
    const place = JSON.stringify([channelName, chatId, threadId ?? null]);
    const name = createHash('sha256').update(place).digest('hex').slice(0, 16);
    this.path = join(folder, 'memory', `${name}.json`);
    this.legacyPath = join(folder, 'memory', `${name}.txt`);
  }

  async list(): Promise<MemoryEntry[]> {
    return (await this.load()).entries;
  }

  /** Changes with every change of the memory, and costs no reading. */
  async getRevision(): Promise<string> {
    // Both files count, since either may be the one that is read. A chat with just the older file
    // has a revision that begins with "missing/".
    return `${await getFileRevision(this.path)}/${await getFileRevision(this.legacyPath)}`;
  }

  /** Gives the entry, also when it was there already. */
  async add(text: string, createdBy: string): Promise<MemoryEntry> {
    assertNoChannelMemorySecrets(text);
    return this.change(document => {
      const now = new Date().toISOString();
      const randomHex = randomBytes(6).toString('hex');
      const entry = createChannelMemoryEntry(text, { now, randomHex, createdBy });
      const known = document.entries.find(each => isSame(each, entry));
      // The same fact again keeps its first wording, id and author, and nothing is written.
      if (known) return { isChanged: false, result: known };
      document.entries.push(entry);
      // Checked after the push. A throw here is harmless to the file, because the document is a
      // copy in memory that is then dropped.
      assertEntryCount(document.entries.length);
      return { isChanged: true, result: entry };
    });
  }

  /** With the text that was expected under the id: what has changed meanwhile is not overwritten. */
  async update(id: string, text: string, expectedText: string): Promise<MemoryEntry> {
    assertNoChannelMemorySecrets(text);
    return this.change(({ entries }) => {
      const entry = entries.find(each => each.id === id);
      // An id that is gone gives undefined, which differs from the expected text too. So a removed
      // entry fails like a changed one.
      if (entry?.text !== expectedText) throw new Error(ENTRY_CHANGED);
      const now = new Date().toISOString();
      // Made to get the text trimmed and checked by the rules for new entries. Its id is not taken
      // over: the entry keeps its own, along with its creation time and author.
      const candidate = createChannelMemoryEntry(text, { now, randomHex: '0'.repeat(12) });
      if (entries.some(each => each !== entry && isSame(each, candidate))) {
        throw new Error('Channel memory entry already exists');
      }
      Object.assign(entry, { text: candidate.text, updatedAt: now });
      return { isChanged: true, result: { ...entry } };
    });
  }

  /** Gives what was removed. Nothing is, when one of the entries has changed. */
  async remove(expected: readonly Pick<MemoryEntry, 'id' | 'text'>[]): Promise<MemoryEntry[]> {
    return this.change(document => {
      const find = (id: string) => document.entries.find(entry => entry.id === id);
      // All entries are compared before the first is removed, so it is all or nothing.
      if (expected.some(({ id, text }) => find(id)?.text !== text)) throw new Error(ENTRY_CHANGED);
      const ids = new Set(expected.map(({ id }) => id));
      const removed = document.entries.filter(({ id }) => ids.has(id));
      document.entries = document.entries.filter(({ id }) => !ids.has(id));
      return { isChanged: removed.length > 0, result: removed };
    });
  }

  private async load(): Promise<MemoryDocument> {
    const content = await readIfExists(this.path);
    // True only for a missing file. An empty Buffer is truthy, so an empty JSON file fails to
    // parse and doesn't pass as an empty memory.
    if (!content) {
      const legacy = await readIfExists(this.legacyPath);
      return legacy ? parseLegacyChannelMemory(legacy) : { version: 1, entries: [] };
    }
    if (content.length > MAX_FILE_BYTES) throw new Error('Channel memory exceeds maximum size');
    // Fatal, so that broken bytes are refused. Otherwise they would become replacement characters,
    // which the next change would write back for good.
    const text = new TextDecoder('utf-8', { fatal: true }).decode(content);
    return parseDocumentValue(JSON.parse(text));
  }

  private async change<Result>(
    run: (document: MemoryDocument) => { isChanged: boolean; result: Result },
  ): Promise<Result> {
    await mkdir(dirname(this.path), { recursive: true, mode: 0o700 });
    return withFileLock(this.path, async () => {
      // Has to be loaded inside the lock: what was read earlier may be out of date by now. When it
      // comes from the older file, the first write makes the JSON file, which is read from then
      // on.
      const document = await this.load();
      const { isChanged, result } = run(document);
      if (isChanged) {
        const text = `${JSON.stringify(document, null, 2)}\n`;
        await atomicWriteFile(this.path, text, { mode: 0o600 });
      }
      return result;
    });
  }
}

/** Device, inode, size and times of a file. */
async function getFileRevision(path: string): Promise<string> {
  try {
    // The times in nanoseconds are given with bigint only. They tell apart two writes within the
    // same millisecond, as far as the file system records them.
    const { dev, ino, size, mtimeNs, ctimeNs } = await stat(path, { bigint: true });
    return [dev, ino, size, mtimeNs, ctimeNs].join(':');
  } catch (error) {
    // Only absence is a revision of its own. Other errors go on to the caller, so that an
    // unreadable file is not taken for a missing one.
    if (hasErrorCode(error, 'ENOENT')) return 'missing';
    throw error;
  }
}

/** Everybody in the chat would read it, and each model request would carry it. */
function assertNoChannelMemorySecrets(text: string): void {
  const secret = findSecret(text);
  if (secret) throw new Error(`This holds ${secret.kind}, which I don't keep.`);
}

function isSame(a: MemoryEntry, b: MemoryEntry): boolean {
  // Compares the normalized texts and no ids, so "Deploy on Friday." and "deploy on friday" are
  // one fact.
  return normalizeMemoryText(a.text) === normalizeMemoryText(b.text);
}

async function readIfExists(path: string): Promise<Buffer | undefined> {
  try {
    return await readFile(path);
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return undefined;
    throw error;
  }
}

/**
 * Compared with the length of the Buffer, so these are bytes and not characters: 262,144 still
 * pass.
 */
const MAX_FILE_BYTES = 256 * 1024;
const ENTRY_CHANGED = 'Channel memory entry changed';
