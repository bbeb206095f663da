/**
 * Unpacks what strangers have packed. The whole archive is looked through before anything is written:
 * one name that leads elsewhere, one link or too much content refuses all of it.
 */
import { createReadStream, createWriteStream } from 'node:fs';
import { mkdir, open, readdir, rename, rmdir, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { createGunzip } from 'node:zlib';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { assertSafePathSegment } from '../../utils/paths/safeSegment.ts';

const MAX_UNPACKED_BYTES = 512 * 1024 * 1024;
const MAX_ENTRIES = 50_000;

export function isSupportedArchive(name: string): boolean {
  return /\.(?:zip|tar\.gz|tgz)$/i.test(name);
}

export interface ExtractOptions {
  suffix: '.zip' | '.tar.gz';
  /**
   * The package must hold one of these files, at its top or in a single folder there, which then
   * becomes the top.
   */
  manifests: readonly string[];
  signal?: AbortSignal | undefined;
}

/** Into an empty folder, which the caller removes after a failure. */
export async function extractArchiveFile(
  archivePath: string,
  destination: string,
  { suffix, manifests, signal }: ExtractOptions,
): Promise<void> {
  try {
    await mkdir(destination, { recursive: true });
    if (suffix === '.zip') await extractZip(archivePath, destination, signal);
    else await extractTar(archivePath, destination, signal);
    await flattenSingleDirectory(destination, manifests);
  } catch (error) {
    signal?.throwIfAborted();
    throw new Error(
      `Extension archive could not be extracted. Make sure it is a valid .zip or .tar.gz file. ${getErrorMessage(error)}`,
      { cause: error },
    );
  }
  if (await findManifest(destination, manifests)) return;
  throw new Error(
    `Extension archive is missing a supported extension manifest. Expected one of: ${manifests.join(', ')} at the archive root, or inside a single top-level extension directory.`,
  );
}

/** Counts along, and refuses what is wrong with an entry. */
class ContentCheck {
  private entries = 0;
  private bytes = 0;
  private readonly names = new Set<string>();

  add(path: string, size: number): void {
    this.entries++;
    this.bytes += size;
    if (this.entries > MAX_ENTRIES) throw new Error(`It holds more than ${MAX_ENTRIES} files.`);
    if (this.bytes > MAX_UNPACKED_BYTES) throw new Error('It is too large when it is unpacked.');
    const segments = path
      .replace(/^(?:\.\/)+/, '')
      .replace(/\/$/, '')
      .split('/');
    if (path !== './' && path !== '.')
      for (const segment of segments) assertSafePathSegment(segment);
    // Some platforms would write one over the other.
    const name = segments.join('/').toLowerCase();
    if (this.names.has(name) && !path.endsWith('/')) throw new Error(`It holds "${path}" twice.`);
    this.names.add(name);
  }
}

async function extractTar(
  archivePath: string,
  destination: string,
  signal: AbortSignal | undefined,
): Promise<void> {
  const { Parser, extract } = await import('tar');
  const check = new ContentCheck();
  let fault: unknown;
  const parser = new Parser({
    strict: true,
    onReadEntry(entry) {
      try {
        const kind = KINDS[entry.type];
        if (!kind) throw new Error(`"${entry.path}" is a ${entry.type}, which is not allowed.`);
        check.add(entry.path, entry.size);
      } catch (error) {
        fault ??= error;
      }
      entry.resume();
    },
  });
  parser.on('error', error => {
    fault ??= error;
  });
  const ended = new Promise<void>(resolve => parser.on('end', resolve));
  let bytes = 0;
  const read = pipeline(
    createReadStream(archivePath),
    createGunzip(),
    async content => {
      for await (const chunk of content) {
        bytes += chunk.length;
        // What follows the last entry counts for no entry.
        if (bytes > MAX_UNPACKED_BYTES + MAX_ENTRIES * HEADER_BYTES) {
          throw new Error('It is too large when it is unpacked.');
        }
        parser.write(chunk);
        if (fault) throw fault;
      }
    },
    ...(signal ? [{ signal }] : []),
  );
  await read.catch(error => {
    throw fault ?? error;
  });
  parser.end();
  if (!fault) await ended;
  if (fault) throw fault;
  await extract({ file: archivePath, cwd: destination, strict: true, preserveOwner: false });
  signal?.throwIfAborted();
}

/** Files and folders. A link could lead a later entry, or a reader, out of the folder. */
const KINDS: Readonly<Record<string, true>> = {
  ...{ File: true, OldFile: true, ContiguousFile: true, Directory: true, GNUDumpDir: true },
};
const HEADER_BYTES = 2_048;

async function extractZip(
  archivePath: string,
  destination: string,
  signal: AbortSignal | undefined,
): Promise<void> {
  const { openPromise } = await import('yauzl');
  const options = { lazyEntries: true, strictFileNames: true, autoClose: false };
  const check = new ContentCheck();
  const first = await openPromise(archivePath, options);
  try {
    for await (const { fileName, uncompressedSize, externalFileAttributes } of first.eachEntry()) {
      const type = (externalFileAttributes >>> 16) & FILE_TYPE_BITS;
      if (type && type !== REGULAR_FILE && type !== FOLDER) {
        throw new Error(`"${fileName}" is neither a file nor a folder.`);
      }
      check.add(fileName, uncompressedSize);
    }
  } finally {
    first.close();
  }
  const archive = await openPromise(archivePath, options);
  try {
    for await (const entry of archive.eachEntry()) {
      signal?.throwIfAborted();
      const path = join(destination, entry.fileName);
      if (entry.fileName.endsWith('/')) {
        await mkdir(path, { recursive: true });
        continue;
      }
      await mkdir(dirname(path), { recursive: true });
      const isProgram = ((entry.externalFileAttributes >>> 16) & 0o100) !== 0;
      const file = createWriteStream(path, { flags: 'wx', mode: isProgram ? 0o755 : 0o644 });
      await pipeline(
        await archive.openReadStreamPromise(entry),
        file,
        ...(signal ? [{ signal }] : []),
      );
    }
  } finally {
    archive.close();
  }
}

const FILE_TYPE_BITS = 0o170000;
const REGULAR_FILE = 0o100000;
const FOLDER = 0o040000;

/** Most archives hold one folder that is named after the version. */
async function flattenSingleDirectory(
  destination: string,
  manifests: readonly string[],
): Promise<void> {
  if (await findManifest(destination, manifests)) return;
  const entries = await readdir(destination, { withFileTypes: true });
  const folder = entries.find(entry => entry.isDirectory())?.name;
  if (entries.length > 2 || folder === undefined) return;
  const inner = join(destination, folder);
  if (!(await findManifest(inner, manifests))) return;
  const names = await readdir(inner);
  const taken = names.find(name => entries.some(entry => entry.name === name));
  if (taken !== undefined) {
    throw new Error(
      `Extension archive cannot be flattened because "${taken}" exists at both the archive root and inside "${folder}".`,
    );
  }
  for (const name of names) await rename(join(inner, name), join(destination, name));
  await rmdir(inner);
}

async function findManifest(folder: string, manifests: readonly string[]): Promise<boolean> {
  const found = await Promise.all(
    manifests.map(name =>
      stat(join(folder, name)).then(
        status => status.isFile(),
        () => false,
      ),
    ),
  );
  return found.includes(true);
}

/** By its first bytes: some addresses say nothing of the kind of file. */
export async function getArchiveSuffix(path: string): Promise<'.zip' | '.tar.gz' | undefined> {
  const file = await open(path, 'r');
  try {
    const { buffer } = await file.read(Buffer.alloc(2), 0, 2, 0);
    if (buffer.toString('latin1') === 'PK') return '.zip';
    return buffer.readUInt16BE(0) === 0x1f8b ? '.tar.gz' : undefined;
  } finally {
    await file.close();
  }
}
