/**
 * The files as work ahead of the user sees them: what it writes lies in a folder of its own, and all
 * else is read where it is. The real files change only when the user accepts the work.
 */
import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { copyFile, readdir, readFile, rm, stat } from 'node:fs/promises';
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
import { registerSyncCleanup } from '../../runtime/exitCleanup.ts';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { isWithinRoot } from '../../utils/paths/pathContainment.ts';
import { realpathNearestExistingAsync } from '../../utils/paths/symlinks.ts';
import { isProcessAlive } from '../../utils/process/processIdentity.ts';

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
  private readonly applied: string[] = [];

  constructor(parent = getOverlaysFolder()) {
    mkdirSync(parent, { recursive: true, mode: 0o700 });
    // Only its user may enter a folder that is made this way.
    this.folder = mkdtempSync(path.join(parent, `${process.pid}-`));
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
    const { place } = await this.prepareWrite(request.path);
    await this.disk.writeTextFile({ ...request, path: place });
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

  async hasRoomFor(bytes: number): Promise<boolean> {
    const sizes = await Promise.all(
      this.getFiles().map(
        async ({ place }) => (await stat(place).catch(() => undefined))?.size ?? 0,
      ),
    );
    const total = sizes.reduce((sum, size) => sum + size, bytes);
    return this.files.size < MAX_FILES && total <= MAX_BYTES;
  }

  // The end

  /** What has really come out different, or new. */
  async readChanges(): Promise<Array<OverlayFile & { content: Buffer }>> {
    const files = await Promise.all(
      this.getFiles().map(async file => ({ ...file, content: await readIfThere(file.place) })),
    );
    return files.flatMap(({ content, ...file }) =>
      content && hash(content) !== hash(file.original) ? [{ ...file, content }] : [],
    );
  }

  /** Gives the files that were written. All of them are, or none. */
  async applyToReal(): Promise<string[]> {
    const files = await this.readChanges();
    for (const { path: real, original } of files) {
      if (hash(await readIfThere(real)) === hash(original)) continue;
      throw new OverlayConflictError(`${real} has changed since it was copied.`);
    }
    try {
      for (const { path: real, place, content } of files) {
        const { mode } = await stat(place);
        await putIntoFile(real, content, { mode: mode & 0o777 });
        this.applied.push(real);
      }
    } catch (error) {
      await this.restoreReal();
      throw error;
    }
    return files.map(file => file.path);
  }

  /** Puts the real files back to how they were before. */
  async restoreReal(): Promise<void> {
    for (const real of this.applied.splice(0)) {
      const original = this.files.get(real)?.original;
      if (original) await putIntoFile(real, original);
      else await rm(real, { force: true });
    }
  }

  async cleanup(): Promise<void> {
    this.forget();
    await rm(this.folder, { recursive: true, force: true, maxRetries: 3 });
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
    const pid = Number.parseInt(name, 10);
    if (!Number.isNaN(pid) && !isProcessAlive(pid)) {
      await rm(path.join(parent, name), { recursive: true, force: true });
    }
  }
}

async function readIfThere(file: string): Promise<Buffer | undefined> {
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
