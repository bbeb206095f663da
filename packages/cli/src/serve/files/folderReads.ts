/*
 * Reads a workspace without changing it: the status of one entry, a folder's listing, a glob
 * search and a slice of a file's bytes. Listing and bytes go through helpers that check once more
 * where the path leads, as does the status of whatever lies below the root; the search starts from
 * the root itself. Ignore rules matter to listing and search alone, and a limit from the caller
 * bounds listings, matches and bytes.
 */
import type { Dirent } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { basename, dirname, join, relative, sep } from 'node:path';
import type { FileDiscoveryService } from '@tarn-code/core/files/fileDiscoveryService';
import { findFiles } from '@tarn-code/core/files/search/searchedFiles';
import { createGlobMatcher } from '@tarn-code/core/utils/globs/globMatcher';
import { inFolder, openWithin } from './enterFolder.ts';
import { assertRegularFile } from './textReads.ts';

export type EntryType = 'file' | 'directory' | 'symlink' | 'other';

export interface EntryStatus {
  type: EntryType;
  sizeBytes: number;
  modifiedMs: number;
}

/** Of the entry itself: a link is a link. */
export async function readStatus(root: string, path: string): Promise<EntryStatus> {
  // The entry is reached through its parent, so that a link can be described without being opened.
  // The root is looked at directly, since its parent lies outside the root.
  const status =
    path === root
      ? await lstat(path)
      : await inFolder(root, dirname(path), folder => lstat(join(folder, basename(path))));
  return { type: typeOf(status), sizeBytes: status.size, modifiedMs: Math.trunc(status.mtimeMs) };
}

export interface ListedEntry {
  name: string;
  type: EntryType;
  ignored?: true;
}

/** Folders first, then by name. */
export async function listFolder(
  root: string,
  folder: string,
  ignoreRules: FileDiscoveryService,
  { includeIgnored = false, maxEntries }: { includeIgnored?: boolean; maxEntries: number },
): Promise<ListedEntry[]> {
  const found = await inFolder(root, folder, path => readdir(path, { withFileTypes: true }));
  const isIgnored = ignoreRules.look();
  const entries: ListedEntry[] = [];
  const byName = new Intl.Collator(undefined, { numeric: true }).compare;
  // Sorting has to come before the cut at maxEntries, so that a short listing holds the first
  // entries of this order. Numeric collation puts file2 before file10.
  found.sort(
    (one, other) =>
      Number(other.isDirectory()) - Number(one.isDirectory()) || byName(one.name, other.name),
  );
  for (const entry of found) {
    if (entries.length === maxEntries) break;
    // The separator at the end marks a folder for the ignore rules, which get nothing but the
    // path.
    const path = join(folder, entry.name) + (entry.isDirectory() ? sep : '');
    const ignored = isIgnored(path);
    if (ignored && !includeIgnored) continue;
    entries.push({ name: entry.name, type: typeOf(entry), ...(ignored && { ignored }) });
  }
  return entries;
}

/** Relative to the root, with slashes. Ignored files are left out, and links aren't followed. */
export async function findByGlob(
  root: string,
  pattern: string,
  ignoreRules: FileDiscoveryService,
  maxResults: number,
  signal?: AbortSignal,
): Promise<{ matches: string[]; truncated: boolean }> {
  const matches = createGlobMatcher(pattern, { dot: true, nonegate: true, windows: false });
  const toRow = (file: string) => relative(root, file).replaceAll(sep, '/');
  const found = await findFiles(root, {
    isIgnored: ignoreRules.look(),
    isWanted: file => matches(toRow(file)),
    ...(signal && { signal }),
  });
  // Matches are sorted before the cut, so the limit doesn't depend on the order in which files
  // were found. With three matches and maxResults 2, two rows come back and truncated is true.
  const rows = found.map(toRow).sort();
  return { matches: rows.slice(0, maxResults), truncated: rows.length > maxResults };
}

export interface ReadBytes {
  /** In Base64. */
  data: string;
  offset: number;
  sizeBytes: number;
  /** More bytes follow. */
  truncated: boolean;
}

export async function readBytes(
  root: string,
  path: string,
  { offset, maxBytes }: { offset: number; maxBytes: number },
): Promise<ReadBytes> {
  const { handle: file, status } = await openWithin(root, path);
  try {
    assertRegularFile(status, path);
    const sizeBytes = Number(status.size);
    // For a file of 100 bytes, offset 90 and maxBytes 64 give a buffer of 10. An offset past the
    // end gives 0, where a negative size would make alloc throw.
    const buffer = Buffer.alloc(Math.max(0, Math.min(maxBytes, sizeBytes - offset)));
    let length = 0;
    // One read may bring fewer bytes than asked for, so this goes on until the buffer is full.
    // Zero bytes means that the file ends earlier than its status said; then only the part that
    // was read is encoded.
    while (length < buffer.length) {
      const { bytesRead } = await file.read(
        buffer,
        length,
        buffer.length - length,
        offset + length,
      );
      if (bytesRead === 0) break;
      length += bytesRead;
    }
    const data = buffer.toString('base64', 0, length);
    return { data, offset, sizeBytes, truncated: offset + length < sizeBytes };
  } finally {
    await file.close();
  }
}

function typeOf(entry: Pick<Dirent, 'isFile' | 'isDirectory' | 'isSymbolicLink'>): EntryType {
  if (entry.isFile()) return 'file';
  if (entry.isDirectory()) return 'directory';
  return entry.isSymbolicLink() ? 'symlink' : 'other';
}
