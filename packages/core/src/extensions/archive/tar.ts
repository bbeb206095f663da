import { createReadStream } from 'node:fs';
import { addAbortSignal, pipeline, type Readable } from 'node:stream';
import { createGunzip } from 'node:zlib';
import type { ReadEntry } from 'tar';
import { ArchiveCounter, type ArchiveLimits, DEFAULT_ARCHIVE_LIMITS } from './archiveLimits.ts';
import { resolveContainedSymlinkTarget, resolveEntryPath } from './entryPaths.ts';

export interface TarOptions {
  signal?: AbortSignal | undefined;
  limits?: ArchiveLimits;
  /** Links to files of the same archive may stay links. Then the archive has to be free of faults. */
  allowContainedSymlinks?: boolean;
}

/** Nothing is written before all of the archive has been looked at. */
export async function extractTarArchive(
  archivePath: string,
  destination: string,
  options: TarOptions = {},
): Promise<void> {
  const { signal, allowContainedSymlinks: strict = false } = options;
  await checkTarArchive(archivePath, options);
  const { Unpack } = await import('tar');
  signal?.throwIfAborted();
  const unpack = new Unpack({ cwd: destination, strict, preserveOwner: false, umask: 0o022 });
  const written = new Promise<void>((resolve, reject) => {
    unpack.once('close', resolve);
    unpack.once('error', reject);
  });
  // Whoever waits below hears of it first.
  written.catch(() => {});
  for await (const chunk of openTar(createReadStream(archivePath), signal)) {
    if (!unpack.write(chunk)) await Promise.race([onceDrained(unpack), written]);
  }
  unpack.end();
  await written;
}

async function checkTarArchive(
  archivePath: string,
  { signal, limits, allowContainedSymlinks = false }: TarOptions,
): Promise<void> {
  const files = new Set<string>();
  const linkTargets: Array<string | undefined> = [];
  const counter = new ArchiveCounter(limits);
  await readTar(createReadStream(archivePath), { signal, limits }, entry => {
    const { type, path, linkpath = '', size } = entry;
    const place = resolveEntryPath(path);
    counter.addEntry(size);
    if (FILE_TYPES.has(type)) files.add(place);
    else if (type === 'SymbolicLink' && allowContainedSymlinks) {
      linkTargets.push(resolveContainedSymlinkTarget(path, linkpath));
    } else if (type !== 'Directory') {
      throw new Error(`The archive holds something that is no file: ${path} (${type})`);
    }
  });
  if (linkTargets.some(target => target === undefined || !files.has(target))) {
    throw new Error('The archive holds a link that does not lead to one of its files.');
  }
}

export interface ArchivedFile {
  path: string;
  content: Buffer;
}

/** The regular files that `select` gives a path for, in memory. The rest only counts as a whole. */
export async function readTarFiles(
  archive: Readable,
  select: (path: string) => string | undefined,
  { signal, limits }: Pick<TarOptions, 'signal' | 'limits'> = {},
): Promise<ArchivedFile[]> {
  const counter = new ArchiveCounter(limits);
  const files: ArchivedFile[] = [];
  await readTar(archive, { signal }, entry => {
    const path = FILE_TYPES.has(entry.type) ? select(resolveEntryPath(entry.path)) : undefined;
    if (path === undefined) return;
    counter.addEntry(entry.size);
    const chunks: Buffer[] = [];
    entry.on('data', chunk => chunks.push(Buffer.from(chunk)));
    entry.once('end', () => files.push({ path, content: Buffer.concat(chunks) }));
  });
  return files;
}

const FILE_TYPES: ReadonlySet<string> = new Set(['File', 'OldFile', 'ContiguousFile']);

/** Fails with what `take` throws. Reads no more of an archive than its limit allows. */
async function readTar(
  archive: Readable,
  { signal, limits = DEFAULT_ARCHIVE_LIMITS }: Pick<TarOptions, 'signal' | 'limits'>,
  take: (entry: ReadEntry) => void,
): Promise<void> {
  const { Parser } = await import('tar');
  let failure: { error: unknown } | undefined;
  const parser = new Parser({
    strict: true,
    onReadEntry(entry) {
      try {
        if (!failure) take(entry);
      } catch (error) {
        failure = { error };
      }
      entry.resume();
    },
  });
  parser.on('error', (error: unknown) => {
    failure ??= { error };
  });
  // Zeros behind the last entry cost nothing to pack. The header of each entry takes some room, too.
  const maxBytes = limits.maxBytes + limits.maxEntries * HEADER_BYTES;
  let bytes = 0;
  for await (const chunk of openTar(archive, signal)) {
    bytes += chunk.length;
    if (bytes > maxBytes) throw new Error('The archive unpacks to more than is allowed.');
    parser.write(chunk);
    if (failure) throw failure.error;
  }
  parser.end();
  if (failure) throw failure.error;
}

const HEADER_BYTES = 1024;

function openTar(archive: Readable, signal: AbortSignal | undefined): AsyncIterable<Buffer> {
  const unpacked = createGunzip();
  if (signal) addAbortSignal(signal, unpacked);
  // Whoever reads hears of a failure.
  pipeline(archive, unpacked, () => {});
  return unpacked;
}

function onceDrained(stream: { once(event: 'drain', listener: () => void): unknown }) {
  return new Promise<void>(resolve => void stream.once('drain', resolve));
}
