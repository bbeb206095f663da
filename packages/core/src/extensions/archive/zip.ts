/*
 * Unpacks a zip one entry at a time, writing each before the next is read. An entry is first
 * counted by its stated size, then its path, its kind and the folders on its way are checked, and
 * only then is its content streamed to disk. A refusal therefore leaves earlier entries in place,
 * and the caller has to discard the folder.
 */
import { createWriteStream } from 'node:fs';
import { lstat, mkdir, realpath } from 'node:fs/promises';
import { dirname, isAbsolute, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import type { Entry, ZipFile } from 'yauzl';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { ArchiveCounter, type ArchiveLimits } from './archiveLimits.ts';
import { resolveEntryPath } from './entryPaths.ts';

export async function extractZipArchive(
  archivePath: string,
  destination: string,
  signal?: AbortSignal,
  limits?: ArchiveLimits,
): Promise<void> {
  if (!isAbsolute(destination)) throw new Error('Target directory is expected to be absolute');
  await mkdir(destination, { recursive: true });
  // Links above the destination are resolved here, since `refuseLink` looks only at the segments
  // below this root.
  const root = await realpath(destination);
  const counter = new ArchiveCounter(limits);
  const { openPromise } = await import('yauzl');
  // The `finally` below closes the file, because `autoClose` is off.
  const zip = await openPromise(archivePath, { lazyEntries: true, autoClose: false });
  try {
    for await (const entry of zip.eachEntry()) {
      signal?.throwIfAborted();
      counter.addEntry(entry.uncompressedSize);
      await writeEntry(zip, entry, root, signal);
    }
  } catch (error) {
    signal?.throwIfAborted();
    throw error;
  } finally {
    zip.close();
  }
}

async function writeEntry(
  zip: ZipFile,
  entry: Entry,
  root: string,
  signal: AbortSignal | undefined,
): Promise<void> {
  const place = resolveEntryPath(entry.fileName);
  // The upper 16 bits hold the Unix mode. For `0o100755` the mask leaves `0o100000`, a regular
  // file. A kind of 0 passes too, as archives made without Unix modes carry none.
  const mode = entry.externalFileAttributes >>> 16;
  const kind = mode & FILE_KIND_MASK;
  if (kind !== 0 && kind !== REGULAR_FILE && kind !== FOLDER) {
    throw new Error(`The archive holds something that is no file: ${entry.fileName}`);
  }
  // Each folder on the way may have been there before.
  const segments = place.split('/');
  // For `a/b/c` this checks `a`, `a/b` and `a/b/c`. The last one matters as well, since writing to
  // an existing link would write to its target.
  for (let count = 1; count <= segments.length; count++) {
    await refuseLink(join(root, ...segments.slice(0, count)));
  }
  const path = join(root, place);
  if (entry.fileName.endsWith('/') || kind === FOLDER) {
    await mkdir(path, { recursive: true });
    return;
  }
  await mkdir(dirname(path), { recursive: true });
  const content = await zip.openReadStreamPromise(entry);
  // The stream is not part of a pipeline yet, so an abort during the opening has to destroy it by
  // hand.
  if (signal?.aborted) {
    content.destroy();
    throw signal.reason;
  }
  // Of the stored permissions only the execute bit has a say: `0o700` asks for `0o755`, and
  // `0o666` for `0o644`.
  const isProgram = (mode & 0o111) !== 0;
  const file = createWriteStream(path, { mode: isProgram ? 0o755 : 0o644 });
  await pipeline(content, file, { signal });
}

async function refuseLink(path: string): Promise<void> {
  try {
    if (!(await lstat(path)).isSymbolicLink()) return;
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return;
    throw error;
  }
  throw new Error(`Refusing to extract through existing symbolic link: ${path}`);
}

const FILE_KIND_MASK = 0o170000;
const REGULAR_FILE = 0o100000;
const FOLDER = 0o040000;
