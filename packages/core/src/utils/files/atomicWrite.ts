// Writes files as a whole: a reader sees the old content or the new one, never a part of it.
import { randomBytes } from 'node:crypto';
import {
  closeSync,
  fchmodSync,
  fchownSync,
  fstatSync,
  fsyncSync,
  lstatSync,
  openSync,
  renameSync,
  rmSync,
  type Stats,
  writeFileSync,
} from 'node:fs';
import { type FileHandle, open, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { sleepSync } from '../async/sleepSync.ts';
import { hasErrorCode } from '../errors/errors.ts';
import { resolveSymlinkChainSync } from '../paths/symlinks.ts';
import { cutText } from '../text/formatters.ts';
import { splitIntoPieces } from '../text/largeText.ts';
import { readEntryStatus } from './fileStatus.ts';

export interface AtomicWriteOptions {
  encoding?: BufferEncoding;
  /** Permission bits of a new file. An existing one keeps its own. */
  mode?: number;
  /** Gives `mode` to an existing file too, and fails when the bits can't be set. */
  forceMode?: boolean;
  /** Refuses a symbolic link at the path instead of writing to its target. */
  noFollow?: boolean;
  /** Has the content on the disk before the old file is gone. For settings and credentials. */
  flush?: boolean;
}

export interface AtomicCommitOptions extends AtomicWriteOptions {
  /** Asked when everything is written, before the old file is replaced. Throws to keep that one. */
  assertCanCommit?: () => void | Promise<void>;
}

export async function atomicWriteFile(
  path: string,
  content: string | Uint8Array,
  options: AtomicCommitOptions = {},
): Promise<void> {
  await replaceFile(path, content, options);
}

export async function atomicWriteJSON(
  path: string,
  value: unknown,
  options: AtomicCommitOptions = {},
): Promise<void> {
  await replaceFile(path, `${JSON.stringify(value, null, 2)}\n`, options);
}

export function atomicWriteFileSync(
  path: string,
  content: string | Uint8Array,
  options: AtomicWriteOptions = {},
): void {
  const target = options.noFollow ? path : resolveSymlinkChainSync(path);
  const existing = lstatSync(target, { throwIfNoEntry: false });
  if (existing && isNoFile(path, existing)) {
    writeFileSync(target, content, options.encoding);
    return;
  }

  const temporary = getTemporaryPath(target);
  try {
    writeTemporarySync(temporary, content, existing, options);
    renameWithRetrySync(temporary, target, RENAME_RETRIES, RENAME_DELAY_MS);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

function writeTemporarySync(
  temporary: string,
  content: string | Uint8Array,
  existing: Stats | undefined,
  options: AtomicWriteOptions,
): void {
  const { mode, isForced } = chooseMode(existing, options);
  const file = openSync(temporary, 'wx', mode);
  try {
    writeFileSync(file, content, options.encoding);
    if (existing && !isForced) keepOwnerSync(file, existing);
    if (mode !== undefined && (existing || isForced)) setModeSync(file, mode, isForced);
    if (options.flush) fsyncSync(file);
  } finally {
    closeSync(file);
  }
}

/** The folder takes no new files, or the file is mounted by itself, as in containers. */
export function isIrreplaceable(error: unknown): boolean {
  return hasErrorCode(error, 'EACCES', 'EPERM', 'EBUSY');
}

/** Virus scanners and readers on Windows hold files for a moment, which refuses the rename. */
export async function renameWithRetry(
  source: string,
  destination: string,
  retries: number,
  baseDelayMs: number,
): Promise<void> {
  for (let attempt = 0; ; attempt++) {
    try {
      // Quicker than its way to another thread.
      renameSync(source, destination);
      return;
    } catch (error) {
      if (attempt >= retries || !isBusy(error)) throw error;
      await sleep(baseDelayMs * 2 ** attempt);
    }
  }
}

export function renameWithRetrySync(
  source: string,
  destination: string,
  retries: number,
  baseDelayMs: number,
): void {
  for (let attempt = 0; ; attempt++) {
    try {
      renameSync(source, destination);
      return;
    } catch (error) {
      if (attempt >= retries || !isBusy(error)) throw error;
      sleepSync(baseDelayMs * 2 ** attempt);
    }
  }
}

const RENAME_RETRIES = 3;
const RENAME_DELAY_MS = 50;

/** Keeps a file that can't be read for its owner to look at. Gives its new path. */
export function moveCorruptFileAside(path: string): string {
  const aside = `${path}.corrupt-${new Date().toISOString().replaceAll(/[:.]/g, '-')}`;
  renameWithRetrySync(path, aside, RENAME_RETRIES, RENAME_DELAY_MS);
  return aside;
}

async function replaceFile(
  path: string,
  content: string | Uint8Array,
  { assertCanCommit, ...options }: AtomicCommitOptions,
): Promise<void> {
  const target = options.noFollow ? path : resolveSymlinkChainSync(path);
  const existing = readEntryStatus(target);
  if (existing && isNoFile(path, existing)) {
    await assertCanCommit?.();
    return await writeFile(target, content, options.encoding);
  }

  const temporary = getTemporaryPath(target);
  // A short text is on its way to the disk before another thread would have taken it over.
  const isQuick = content.length <= QUICK_LENGTH && !options.flush;
  try {
    if (isQuick) writeTemporarySync(temporary, content, existing, options);
    else await writeTemporary(temporary, content, existing, options);
    await assertCanCommit?.();
    await renameWithRetry(temporary, target, RENAME_RETRIES, RENAME_DELAY_MS);
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
}

const QUICK_LENGTH = 64 * 1024;

async function writeTemporary(
  temporary: string,
  content: string | Uint8Array,
  existing: Stats | undefined,
  options: AtomicWriteOptions,
): Promise<void> {
  const { mode, isForced } = chooseMode(existing, options);
  const file = await open(temporary, 'wx', mode);
  try {
    await writeAll(file, content, options.encoding);
    if (existing && !isForced) await keepOwner(file, existing);
    if (mode !== undefined && (existing || isForced)) await setMode(file, mode, isForced);
    if (options.flush) await file.sync();
  } finally {
    await file.close();
  }
}

/** Node.js would first make bytes of a whole text, which takes longer than writing them. */
async function writeAll(
  file: FileHandle,
  content: string | Uint8Array,
  encoding: BufferEncoding = 'utf8',
): Promise<void> {
  const isLong = typeof content === 'string' && content.length > PIECE_LENGTH;
  const canBeSplit = isLong && /^utf-?8$/.test(encoding);
  await writeFile(file, canBeSplit ? splitIntoPieces(content, PIECE_LENGTH) : content, encoding);
}

const PIECE_LENGTH = 512 * 1024;

/**
 * A user at work as root, as in many containers, must not take the files of others away from them.
 * Every other user can at least leave a file to its group.
 */
export async function keepOwner(file: FileHandle, { uid, gid }: Stats): Promise<void> {
  const own = await file.stat();
  if (own.uid === uid && own.gid === gid) return;
  await file.chown(uid, gid).catch(() => file.chown(own.uid, gid).catch(() => {}));
}

function keepOwnerSync(file: number, { uid, gid }: Stats): void {
  const own = fstatSync(file);
  if (own.uid === uid && own.gid === gid) return;
  for (const owner of [uid, own.uid]) {
    try {
      fchownSync(file, owner, gid);
      return;
    } catch {
      // Only root can give files away.
    }
  }
}

async function setMode(file: FileHandle, mode: number, isForced: boolean): Promise<void> {
  try {
    await file.chmod(mode);
  } catch (error) {
    // Shared storage of phones and some network mounts have no permission bits.
    if (isForced) throw error;
  }
}

function setModeSync(file: number, mode: number, isForced: boolean): void {
  try {
    fchmodSync(file, mode);
  } catch (error) {
    if (isForced) throw error;
  }
}

function chooseMode(
  existing: Stats | undefined,
  { mode, forceMode }: AtomicWriteOptions,
): { mode: number | undefined; isForced: boolean } {
  const isForced = forceMode === true && mode !== undefined;
  return { mode: existing && !isForced ? existing.mode & 0o777 : mode, isForced };
}

/** Devices and pipes are written to; replacing /dev/null would harm every program. */
function isNoFile(path: string, existing: Stats): boolean {
  if (existing.isSymbolicLink()) {
    const message = `ELOOP: refusing to write through the symbolic link '${path}'`;
    throw Object.assign(new Error(message), { code: 'ELOOP', path });
  }
  return !existing.isFile();
}

/** Beside the target, so that a rename can put it there. */
export function getTemporaryPath(target: string): string {
  // Shortened, since a name of the greatest length has no room for more.
  const name = cutText(basename(target), 50);
  return join(dirname(target), `.${name}.${process.pid}.${randomBytes(6).toString('hex')}.tmp`);
}

function isBusy(error: unknown): boolean {
  return hasErrorCode(error, 'EPERM', 'EACCES');
}
