/**
 * The files as work ahead of the user sees them: what it writes lies in a folder of its own, and all
 * else is read where it is. The real files change only when the user accepts the work.
 */
import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync, type Stats } from 'node:fs';
import { copyFile, readdir, readFile, rm, rmdir, stat } from 'node:fs/promises';
import path from 'node:path';
import { Storage } from '../../config/storage/storage.ts';
import type {
  ReadTextFileRequest,
  ReadTextFileResponse,
} from '../../files/content/textEncoding.ts';
import {
  type FileSystemService,
  putIntoFile,
  StandardFileSystemService,
  type WriteTextFileRequest,
} from '../../files/fileSystemService.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { registerSyncCleanup } from '../../runtime/exitCleanup.ts';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { isWithinRoot } from '../../utils/paths/pathContainment.ts';
import { realpathNearestExistingAsync } from '../../utils/paths/symlinks.ts';
import { findOwner, getProcessPlaceKey } from '../../utils/process/processOwner.ts';

export interface OverlayFile {
  /** The real one. */
  path: string;
  /** Where the text of the work lies. */
  place: string;
  /** As it was when it was copied; nothing for a new file. */
  original: Buffer | undefined;
}

/** The user or another program has changed a file since, so the work was done on another text. */
export class OverlayConflictError extends Error {
  override name = 'OverlayConflictError';
}

export class OverlayFileSystem implements FileSystemService {
  readonly folder: string;
  private readonly files = new Map<string, OverlayFile>();
  private readonly disk = new StandardFileSystemService();
  private readonly forget: () => void;
  /** Their texts must be there when the work is taken over. */
  private readonly written = new Set<string>();
  private readonly applied: Array<{ path: string; newFolder: string | undefined }> = [];

  constructor(parent = getOverlaysFolder()) {
    mkdirSync(parent, { recursive: true, mode: 0o700 });
    // Only its user may enter a folder that is made this way.
    this.folder = mkdtempSync(path.join(parent, `${process.pid}-${getProcessPlaceKey()}-`));
    this.forget = registerSyncCleanup(() => rmSync(this.folder, { recursive: true, force: true }));
  }

  // For the tools

  async locate(filePath: string): Promise<string> {
    return this.files.get(await realpathNearestExistingAsync(filePath))?.place ?? filePath;
  }

  async readTextFile(request: ReadTextFileRequest): Promise<ReadTextFileResponse> {
    return this.disk.readTextFile({ ...request, path: await this.locate(request.path) });
  }

  async writeTextFile(request: WriteTextFileRequest): Promise<void> {
    const { path: real, place } = await this.prepareWrite(request.path);
    // It was read elsewhere, and is compared when the work is taken over.
    const { state: _, ...meta } = request._meta ?? {};
    await this.disk.writeTextFile({ ...request, path: place, _meta: meta });
    this.written.add(real);
  }

  /** From then on the file counts as changed, whether it is written or not. */
  async prepareWrite(given: string): Promise<OverlayFile> {
    const real = await realpathNearestExistingAsync(given);
    const known = this.files.get(real);
    if (known) return known;
    // The name stays: how a new file is encoded can depend on it.
    const place = path.join(this.folder, String(this.files.size), path.basename(real));
    const original = await readIfThere(real);
    const file: OverlayFile = { path: real, place, original };
    if (original) {
      mkdirSync(path.dirname(place), { recursive: true });
      // With its mode.
      await copyFile(real, place);
    }
    this.files.set(real, file);
    return file;
  }

  // For the verdict on calls

  getFiles(): readonly OverlayFile[] {
    return [...this.files.values()];
  }

  /** Whether a look at the folder, past this service, would find the old state of a file. */
  async hasChangesIn(folder: string): Promise<boolean> {
    const real = await realpathNearestExistingAsync(folder);
    return this.getFiles().some(file => isWithinRoot(file.path, real));
  }

  /** Whether a copy can stand for the file, with so much added to it. */
  async hasRoomFor(filePath: string, bytes: number): Promise<boolean> {
    const real = await realpathNearestExistingAsync(filePath);
    const isKnown = this.files.has(real);
    const status = isKnown ? undefined : await statIfThere(real);
    // What is written to one name of a file would have to show under all of them.
    if (status && (!status.isFile() || status.nlink > 1)) return false;
    const known = await Promise.all(this.getFiles().map(({ place }) => statIfThere(place)));
    const total = known.reduce((sum, copy) => sum + (copy?.size ?? 0), bytes + (status?.size ?? 0));
    return (isKnown || this.files.size < MAX_FILES) && total <= MAX_BYTES;
  }

  // The end

  /** What has really come out different, or new. */
  async readChanges(): Promise<Array<OverlayFile & { content: Buffer }>> {
    const files = await Promise.all(
      this.getFiles().map(async file => ({ ...file, content: await readIfThere(file.place) })),
    );
    return files.flatMap(({ content, ...file }) => {
      if (!content && this.written.has(file.path)) {
        throw new Error(`The new text of ${file.path} has been deleted.`);
      }
      return content && hash(content) !== hash(file.original) ? [{ ...file, content }] : [];
    });
  }

  /** Gives the files that were written. All of them are, or none. */
  async applyToReal(): Promise<string[]> {
    const files = await this.readChanges();
    for (const { path: real, original } of files) {
      // A folder on the way may be a link by now, which leads somewhere else.
      const isInPlace = (await realpathNearestExistingAsync(real)) === real;
      if (isInPlace && hash(await readIfThere(real)) === hash(original)) continue;
      throw new OverlayConflictError(`${real} has changed since it was copied.`);
    }
    try {
      for (const { path: real, original, content } of files) {
        const newFolder = original ? undefined : await findMissingFolder(real);
        this.applied.push({ path: real, newFolder });
        await putIntoFile(real, content);
      }
    } catch (error) {
      await this.restoreReal();
      throw error;
    }
    return files.map(file => file.path);
  }

  /** Puts the real files back to how they were before. */
  async restoreReal(): Promise<void> {
    for (const { path: real, newFolder } of this.applied.splice(0).reverse()) {
      const original = this.files.get(real)?.original;
      try {
        if (original) await putIntoFile(real, original);
        else await rm(real, { force: true });
        if (newFolder) await removeEmptyFolders(path.dirname(real), newFolder);
      } catch (error) {
        // The others can still be put back.
        logger.error(`${real} could not be put back:`, error);
      }
    }
  }

  /** Never fails: the next start removes what is left. */
  async cleanup(): Promise<void> {
    this.forget();
    await rm(this.folder, { recursive: true, force: true, maxRetries: 3 }).catch(error =>
      logger.warn(`${this.folder} could not be deleted:`, error),
    );
  }
}

const MAX_FILES = 50;
const MAX_BYTES = 10 * 1024 * 1024;

function getOverlaysFolder(): string {
  return path.join(Storage.getGlobalTempDir(), 'ahead');
}

/** What processes have left that could not clean up. */
export async function removeAbandonedOverlays(parent = getOverlaysFolder()): Promise<void> {
  const names = await readdir(parent).catch(() => []);
  for (const name of names) {
    const [, pid, place] = /^(\d+)-(?:([0-9a-f]{8})-)?/.exec(name) ?? [];
    if (pid === undefined) continue;
    const folder = path.join(parent, name);
    const owner = findOwner({ pid: Number(pid), place });
    if (owner === 'gone' || (owner === 'elsewhere' && (await isForgotten(folder)))) {
      await rm(folder, { recursive: true, force: true });
    }
  }
}

async function isForgotten(folder: string): Promise<boolean> {
  const status = await stat(folder).catch(() => undefined);
  return status !== undefined && Date.now() - status.mtimeMs > FORGOTTEN_MS;
}

const FORGOTTEN_MS = 24 * 60 * 60_000;

/** The highest folder that has to be made for a file. */
async function findMissingFolder(file: string): Promise<string | undefined> {
  let missing: string | undefined;
  let folder = path.dirname(file);
  while (!(await statIfThere(folder))) {
    missing = folder;
    folder = path.dirname(folder);
  }
  return missing;
}

async function removeEmptyFolders(lowest: string, highest: string): Promise<void> {
  for (let folder = lowest; isWithinRoot(folder, highest); folder = path.dirname(folder)) {
    try {
      await rmdir(folder);
    } catch (error) {
      // Another program has put something into it, or the folder was never made.
      if (!hasErrorCode(error, 'ENOTEMPTY', 'EEXIST', 'ENOENT')) throw error;
      if (!hasErrorCode(error, 'ENOENT')) return;
    }
  }
}

function statIfThere(file: string): Promise<Stats | undefined> {
  return stat(file).catch(() => undefined);
}

async function readIfThere(file: string): Promise<Buffer | undefined> {
  const status = await statIfThere(file);
  // Reading a pipe never ends.
  if (status && !status.isFile()) throw new OverlayConflictError(`${file} is no regular file.`);
  try {
    return await readFile(file);
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT', 'ENOTDIR')) return undefined;
    throw error;
  }
}

function hash(content: Buffer | undefined): string | undefined {
  return content && createHash('sha256').update(content).digest('base64');
}

const logger = createDebugLogger('SPECULATION');
