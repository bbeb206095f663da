/**
 * Notes which conversations are being deleted, before anything of them is touched. After a power cut these
 * records say what to finish and what to put back. Whatever looks strange is reported and never repaired.
 */
import { randomBytes } from 'node:crypto';
import type { BigIntStats } from 'node:fs';
import { chmod, lstat, mkdir, open, readdir, realpath, rename, rm } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { withDurableDirectories } from '@tarn-code/core/sessions/lifecycle/durableDirectory';
import { isValidSessionId } from '@tarn-code/core/sessions/sessionId';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { hasVerifiableInode, openNoFollow } from '@tarn-code/core/utils/files/fileIdentity';
import { readMember } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import {
  type ConversationRootIdentity,
  type FolderObject,
  isSameObject,
} from './conversationDirectoryIdentity.ts';

/**
 * Each phase has a file of its own. `staged` is added beside `prepared` and doesn't replace it.
 */
export type DeletionPhase = 'prepared' | 'staged';

/**
 * Root and folder are noted by device and inode as well, so that another folder at the same path
 * isn't taken for the recorded one.
 */
export interface DeletionRecord {
  version: 2;
  sessionId: string;
  phase: DeletionPhase;
  root: FolderObject & { canonicalPath: string };
  directory: FolderObject;
}

/**
 * Without `staged`, the deletion got no further than its first record.
 */
export interface PendingDeletion {
  prepared: DeletionRecord;
  staged?: DeletionRecord;
}

/** "compromised": the disk doesn't hold what was written. "conflict": the step doesn't fit the records. */
export class StandaloneDeletionJournalError extends Error {
  override readonly name = 'StandaloneDeletionJournalError';
  readonly code: 'compromised' | 'conflict';

  constructor(code: 'compromised' | 'conflict', detail: string, cause?: unknown) {
    super(`Standalone deletion journal: ${detail}`, cause === undefined ? undefined : { cause });
    this.code = code;
  }
}

/** Callers hold the conversation exclusively. */
export class StandaloneDeletionJournal {
  private readonly base: string;
  private readonly state: string;
  private readonly folder: string;
  /**
   * What each folder was when last inspected, by path. It lives in memory only, so a new journal
   * accepts the folders that it finds first.
   */
  private readonly seen = new Map<string, FolderObject>();
  /**
   * Where the base really led at the first look; `assertBase` holds later looks to it.
   */
  private canonicalBase: string | undefined;
  /** Records whose removal has begun; until it has ended, they count. */
  private readonly clearing = new Map<string, PendingDeletion>();

  constructor(stableBase: string) {
    if (!isAbsolute(stableBase)) {
      throw new TypeError('Standalone deletion journal base must be absolute.');
    }
    // For the base `/data`, the state folder is `/data/conversations` and the records lie in
    // `/data/conversations/deletions`.
    this.base = stableBase;
    this.state = join(stableBase, 'conversations');
    this.folder = join(this.state, 'deletions');
  }

  /**
   * Rejects when the records are damaged or contradict each other, so a caller doesn't mistake
   * that for false.
   */
  async hasRecord(sessionId: string): Promise<boolean> {
    return (await this.read(sessionId)) !== undefined;
  }

  /** In a fixed order. */
  async listSessionIds(limit = DEFAULT_LIST_LIMIT): Promise<string[]> {
    // While a removal is under way the files may be gone already, so these ids can't be had from
    // the folder alone.
    const ids = new Set(this.clearing.keys());
    const names = await this.inFolder(() => readdir(this.folder));
    for (const name of names ?? []) {
      const id = RECORD_FILE.exec(name)?.[1];
      if (id !== undefined && isValidSessionId(id)) ids.add(id);
    }
    // The set makes one id of a conversation's two files. Sorting comes before the cut, so the
    // same ids give the same list. A limit of -1 gives nothing; a plain `slice(0, -1)` would drop
    // just the last id.
    return [...ids].sort().slice(0, Math.max(0, limit));
  }

  async read(
    sessionId: string,
    root?: ConversationRootIdentity,
  ): Promise<PendingDeletion | undefined> {
    // `RECORD_FILE` knows ids in lower case only, so they are looked up that way.
    const id = sessionId.toLowerCase();
    const pending =
      this.clearing.get(id) ??
      (await this.inFolder(async () => {
        const prepared = await this.readPhase(id, 'prepared');
        const staged = await this.readPhase(id, 'staged');
        if (!prepared && !staged) return undefined;
        // `prepared` is written first and removed last, so `staged` alone can't come from an
        // interrupted run of these methods.
        if (!prepared) throw compromised('a folder was set aside without a record of it');
        return { prepared, ...(staged && { staged }) };
      }));
    if (!pending) return undefined;
    const { prepared, staged } = pending;
    if (staged && !isSameDeletion(prepared, staged)) throw compromised('two records contradict');
    // Without `root`, a record made for another root is given back too.
    if (root) assertRecordRoot(prepared, root);
    return pending;
  }

  /**
   * The record is checked before the disk is read. One whose removal hasn't ended still counts in
   * `read`, so a new deletion of that conversation is a conflict until then.
   */
  async writePrepared(record: DeletionRecord, root: ConversationRootIdentity): Promise<void> {
    assertWritable(record, 'prepared', root);
    if (await this.read(record.sessionId)) throw conflict('the conversation has a record already');
    await this.writePhase(record);
  }

  /**
   * Needs `prepared` to be there and `staged` not to be, and both records must name the same root
   * and folder. A second call for the same step is a conflict.
   */
  async writeStaged(record: DeletionRecord, root: ConversationRootIdentity): Promise<void> {
    assertWritable(record, 'staged', root);
    const pending = await this.read(record.sessionId, root);
    if (!pending || pending.staged) throw conflict('the conversation is not at this step');
    if (!isSameDeletion(pending.prepared, record)) throw compromised('two records contradict');
    await this.writePhase(record);
  }

  /**
   * Without a record this does nothing, so it can be called again after it has succeeded.
   */
  async clear(sessionId: string, root: ConversationRootIdentity): Promise<void> {
    const id = sessionId.toLowerCase();
    const pending = await this.read(id, root);
    if (!pending) return;
    // Noted before the first file goes. If a removal fails, the entry stays: `read` still gives
    // the whole deletion, and another `clear` can go on from it.
    this.clearing.set(id, pending);
    await this.ensureJournalDirectory();
    await withDurableDirectories([this.folder], async () => {
      // A staged record alone would say that the journal was tampered with.
      for (const phase of ['staged', 'prepared'] as const) {
        // `force` lets a repeated call pass over a file that the last one has removed already.
        await rm(this.getPath(id, phase), { force: true });
      }
    });
    // Reached only when the removal has ended without an error.
    this.clearing.delete(id);
  }

  /** Records that a process has begun to write when it was cut off. */
  async removeUnfinished(): Promise<void> {
    // Must not run beside `writePhase`: the temporary file of a write in progress matches as well,
    // and its rename would then fail.
    await this.inFolder(async () => {
      for (const name of await readdir(this.folder)) {
        if (UNFINISHED_FILE.test(name)) await rm(join(this.folder, name), { force: true });
      }
    });
  }

  /**
   * Goes from the outermost folder inwards, as each lies in the one before. The base may be open
   * to others; the two below it must not be.
   */
  async ensureJournalDirectory(): Promise<FolderObject> {
    await this.ensureFolder(this.base, { isPrivate: false });
    await this.assertBase();
    await this.ensureFolder(this.state, { isPrivate: true });
    return this.ensureFolder(this.folder, { isPrivate: true });
  }

  /** Nothing when there is no journal yet. Fails when the folder was exchanged meanwhile. */
  private async inFolder<Result>(run: () => Promise<Result>): Promise<Result | undefined> {
    try {
      await this.inspectFolder(this.base, false);
      await this.assertBase();
      await this.inspectFolder(this.state, true);
      await this.inspectFolder(this.folder, true);
    } catch (error) {
      // Only a folder not seen before arrives here as ENOENT. One that this journal has seen and
      // that is gone now comes as `compromised`, so lost records don't pass for no records.
      if (hasErrorCode(error, 'ENOENT')) return undefined;
      throw error;
    }
    // Outside the `try`, so that an ENOENT from the work itself isn't read as a journal that
    // doesn't exist.
    const result = await run();
    await this.inspectFolder(this.folder, true);
    return result;
  }

  /**
   * `lstat` in `inspectFolder` doesn't follow the last part of a path but does follow links above
   * it. If one of those now leads elsewhere, the resolved path shows it.
   */
  private async assertBase(): Promise<void> {
    const canonical = await realpath(this.base);
    this.canonicalBase ??= canonical;
    if (this.canonicalBase !== canonical) throw compromised('its folder leads to another place');
  }

  private async ensureFolder(
    path: string,
    { isPrivate }: { isPrivate: boolean },
  ): Promise<FolderObject> {
    try {
      return await this.inspectFolder(path, isPrivate);
    } catch (error) {
      // Only a missing folder is made. One that fails its checks is left alone and reported.
      if (!hasErrorCode(error, 'ENOENT')) throw error;
    }
    const parent = join(path, '..');
    // A new folder is an entry in its parent, so it is the parent that has to be made durable.
    await withDurableDirectories([parent], async () => {
      // Parents are made for the base only. For a private folder `mkdir` fails if somebody has
      // made it meanwhile, and doesn't adopt theirs.
      await mkdir(path, { mode: 0o700, recursive: !isPrivate });
      // The process may be told to give less, or more.
      if (process.platform !== 'win32') await chmod(path, 0o700);
    });
    return this.inspectFolder(path, isPrivate);
  }

  /**
   * The gate for each folder of the journal: a real directory, owned by this user, closed to
   * others where `isPrivate`, and the same one as at the last look. Only one that passes is
   * remembered.
   */
  private async inspectFolder(path: string, isPrivate: boolean): Promise<FolderObject> {
    const known = this.seen.get(path);
    // As bigint, since device and inode numbers can be larger than a JavaScript number holds
    // exactly. `lstat` shows a link as a link, which then fails as no directory.
    const status = await lstat(path, { bigint: true }).catch(error => {
      throw known && hasErrorCode(error, 'ENOENT') ? compromised(`${path} is gone`, error) : error;
    });
    if (!status.isDirectory() || !isOwn(status)) throw compromised(`${path} is no folder of ours`);
    if (isPrivate && !hasMode(status, 0o700n)) throw compromised(`others may enter ${path}`);
    const { dev, ino } = status;
    const found = { device: `${dev}`, inode: `${ino}`, inodeVerifiable: hasVerifiableInode(ino) };
    if (known && !isSameObject(known, found)) throw compromised(`${path} is another folder`);
    this.seen.set(path, found);
    return found;
  }

  private getPath(id: string, phase: DeletionPhase): string {
    return join(this.folder, `${id}.${phase}.json`);
  }

  /**
   * A missing file is undefined; one that is there but wrong is an error.
   */
  private async readPhase(id: string, phase: DeletionPhase): Promise<DeletionRecord | undefined> {
    const path = this.getPath(id, phase);
    const named = await lstat(path, { bigint: true }).catch(error => {
      if (hasErrorCode(error, 'ENOENT')) return undefined;
      throw error;
    });
    if (!named) return undefined;
    assertRecordFile(named);
    const file = await openNoFollow(path);
    try {
      const opened = await file.stat({ bigint: true });
      assertRecordFile(opened);
      // The path may name another file by the time it is opened. Device, inode and size must agree
      // between the name and the open file before its content is used.
      const isSame = (['dev', 'ino', 'size'] as const).every(name => opened[name] === named[name]);
      if (!isSame) throw compromised('a record was exchanged while it was read');
      return parseRecord(parseJson(await file.readFile('utf8')), id, phase);
    } finally {
      await file.close();
    }
  }

  /** Renamed into its place as a whole: not all file systems have hard links. */
  private async writePhase(record: DeletionRecord): Promise<void> {
    await this.ensureJournalDirectory();
    const path = this.getPath(record.sessionId, record.phase);
    // In the same folder, so that the rename stays within one file system. Six random bytes give
    // the 12 hex digits that `UNFINISHED_FILE` looks for after a cut.
    const temporary = `${path}.${randomBytes(6).toString('hex')}.tmp`;
    await withDurableDirectories([this.folder], async () => {
      try {
        // `wx` fails when the name exists, so no other file is written over.
        const file = await open(temporary, 'wx', 0o600);
        try {
          await file.writeFile(JSON.stringify(record));
          // The umask may take bits from the mode given to `open`, and `assertRecordFile` wants
          // exactly 0600 when the record is read back.
          if (process.platform !== 'win32') await file.chmod(0o600);
          // The content has to be on the disk before the rename, or a power cut could leave an
          // empty file under the final name.
          await file.sync();
        } finally {
          await file.close();
        }
        await rename(temporary, path);
      } catch (error) {
        await rm(temporary, { force: true });
        throw error;
      }
    });
  }
}

/**
 * A plain `listSessionIds()` stops here, so more deletions may be pending than it shows.
 */
const DEFAULT_LIST_LIMIT = 32;
const RECORD_FILE = /^([\da-f-]{36})\.(?:prepared|staged)\.json$/;
const UNFINISHED_FILE = /^[\da-f-]{36}\.(?:prepared|staged)\.json\.[\da-f]{12}\.tmp$/;
/**
 * 16,384 bytes, as bigint because the sizes it is compared with are.
 */
const MAX_RECORD_BYTES = 16n * 1024n;
const MAX_PATH_LENGTH = 4_096;

function assertWritable(
  record: DeletionRecord,
  phase: DeletionPhase,
  root: ConversationRootIdentity,
): void {
  // Goes through the same check as a record read from the disk, so one that couldn't be read back
  // isn't written.
  parseRecord(record, record.sessionId, phase);
  assertRecordRoot(record, root);
}

/**
 * The id and phase inside must match those of the file name, so a record copied under another name
 * is refused. The result is built anew from the known members; others are dropped.
 */
function parseRecord(given: unknown, id: string, phase: DeletionPhase): DeletionRecord {
  const root = parseObject(readMember(given, 'root'));
  const directory = parseObject(readMember(given, 'directory'));
  const canonicalPath = readMember(readMember(given, 'root'), 'canonicalPath');
  const isPath =
    typeof canonicalPath === 'string' &&
    isAbsolute(canonicalPath) &&
    canonicalPath.length <= MAX_PATH_LENGTH;
  const isOurs =
    readMember(given, 'version') === 2 &&
    readMember(given, 'sessionId') === id &&
    readMember(given, 'phase') === phase;
  if (!root || !directory || !isPath || !isOurs) throw compromised('a record is damaged');
  return { version: 2, sessionId: id, phase, root: { ...root, canonicalPath }, directory };
}

function parseObject(given: unknown): FolderObject | undefined {
  const [device, inode, inodeVerifiable] = ['device', 'inode', 'inodeVerifiable'].map(name =>
    readMember(given, name),
  );
  // Up to 20 digits, which is enough for the largest unsigned 64-bit number. Leading zeros are
  // refused, so a number has one spelling and can be compared as text: '0' passes, '007' doesn't.
  const isNumber = (text: unknown): text is string =>
    typeof text === 'string' && /^(?:0|[1-9]\d{0,19})$/.test(text);
  if (!isNumber(device) || !isNumber(inode) || inodeVerifiable !== (inode !== '0'))
    return undefined;
  return { device, inode, inodeVerifiable };
}

function isSameDeletion(one: DeletionRecord, other: DeletionRecord): boolean {
  return (
    one.sessionId === other.sessionId &&
    one.root.canonicalPath === other.root.canonicalPath &&
    isSameObject(one.root, other.root) &&
    isSameObject(one.directory, other.directory)
  );
}

function assertRecordRoot({ root }: DeletionRecord, current: ConversationRootIdentity): void {
  if (root.canonicalPath === current.canonicalRoot && isSameObject(root, current)) return;
  throw compromised('a record belongs to another place');
}

function assertRecordFile(status: BigIntStats): void {
  // With a second hard link, the content could be changed through a name outside this folder.
  const isWhole = status.isFile() && status.nlink === 1n;
  const hasSize = status.size > 0n && status.size <= MAX_RECORD_BYTES;
  if (isWhole && hasSize && isOwn(status) && hasMode(status, 0o600n)) return;
  throw compromised('a record is no file of ours');
}

function isOwn({ uid }: BigIntStats): boolean {
  return process.platform === 'win32' || uid === BigInt(process.getuid?.() ?? 0);
}

function hasMode({ mode }: BigIntStats, expected: bigint): boolean {
  // The mask takes off the bits for the file type: 0o100600 becomes 0o600. The match is exact, so
  // a stricter mode such as 0o400 fails too.
  return process.platform === 'win32' || (mode & 0o777n) === expected;
}

function compromised(detail: string, cause?: unknown): StandaloneDeletionJournalError {
  return new StandaloneDeletionJournalError('compromised', detail, cause);
}

function conflict(detail: string): StandaloneDeletionJournalError {
  return new StandaloneDeletionJournalError('conflict', detail);
}
