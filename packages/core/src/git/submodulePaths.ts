import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { readRegularFile } from '../utils/files/regularFile.ts';

/**
 * The paths in the work tree at which git may find a submodule. Reads the index, since git follows what
 * stands there, whatever `.gitmodules` says.
 */
export function readSubmodulePaths(gitFolder: string, usesLongIds: boolean): SubmodulePaths {
  // Some repositories keep the greater part of the index in a second file.
  const entries = readEach(gitFolder, /^(?:index|sharedindex\..*)$/, usesLongIds);
  const submodules = entries.filter(({ isFolder }) => !isFolder);
  // An entry without a name takes the place of one in the second file, which may be any of them.
  const isReplacement = submodules.some(({ path }) => path === '');
  const replaced = isReplacement ? readEach(gitFolder, /^sharedindex\./, usesLongIds, 'all') : [];
  return {
    submodules: [...submodules, ...replaced].map(({ path }) => path),
    closedFolders: entries.filter(({ isFolder }) => isFolder).map(({ path }) => path),
  };
}

/** The folders of the work tree in which git may open a file, each with those above it. */
export function readIndexedFolders(gitFolder: string, usesLongIds: boolean): Set<string> {
  const folders = new Set<string>();
  const entries = readEach(gitFolder, /^(?:index|sharedindex\..*)$/, usesLongIds, 'folders');
  for (const { path } of entries) {
    for (let end = path.length; end > 0; end = path.lastIndexOf('/', end - 1)) {
      const folder = path.slice(0, end);
      if (folders.has(folder)) break;
      folders.add(folder);
    }
  }
  return folders;
}

/** Without a selection, these are the submodules, and folders in the place of all that they hold. */
type Selection = 'all' | 'folders';

function readEach(
  gitFolder: string,
  names: RegExp,
  usesLongIds: boolean,
  selection?: Selection,
): IndexEntry[] {
  return readdirSync(gitFolder)
    .filter(name => names.test(name))
    .flatMap(name => readIndex(join(gitFolder, name), usesLongIds, selection));
}

export interface SubmodulePaths {
  submodules: string[];
  /** Folders that are not to be checked out. The index does not say what would lie in there. */
  closedFolders: string[];
}

function readIndex(file: string, usesLongIds: boolean, selection?: Selection): IndexEntry[] {
  const index = readRegularFile(file, MAX_INDEX_BYTES);
  if (index.length === 0) return [];
  const blocks = [{ start: HEADER_LENGTH, count: index.readUInt32BE(8) }, ...findBlocks(index)];
  return blocks.flatMap(block => readEntries(index, block, usesLongIds ? 32 : 20, selection));
}

/** Some repositories have millions of files. */
const MAX_INDEX_BYTES = 256 * 1024 ** 2;
/** Fails for any other text. */
const UTF8 = new TextDecoder('utf-8', { fatal: true });
const HEADER_LENGTH = 12;
const SLASH = 0x2f;
const COLON = 0x3a;
const LEADING_OUT = /^[\\/]|^[a-z]:|(?:^|[\\/])\.\.(?:[\\/]|$)/i;
const MODE_OFFSET = 24;
const SUBMODULE = 0xe000;
const FOLDER = 0x4000;
const ID_OFFSET = 40;
const MAX_PATH_BYTES = 64 * 1024;

/** Of a submodule, or of a folder in the place of all that it holds. */
interface IndexEntry {
  path: string;
  isFolder: boolean;
}

interface EntryBlock {
  start: number;
  count: number;
}

/** A table says where git may begin to read with several threads, and that need not be the same entries. */
function findBlocks(index: Buffer): EntryBlock[] {
  const blocks: EntryBlock[] = [];
  for (let found = index.indexOf('IEOT'); found >= 0; found = index.indexOf('IEOT', found + 1)) {
    const table = index.subarray(found + 12, found + 8 + index.readUInt32BE(found + 4));
    // Else it is the name of a file.
    if (index.readUInt32BE(found + 8) !== 1) continue;
    for (let place = 0; place + 8 <= table.length; place += 8) {
      blocks.push({ start: table.readUInt32BE(place), count: table.readUInt32BE(place + 4) });
    }
  }
  return blocks;
}

/** Takes all lengths from where git takes them: what an index says twice may differ. */
function readEntries(
  index: Buffer,
  { start, count }: EntryBlock,
  idLength: number,
  selection?: Selection,
): IndexEntry[] {
  const isShortened = index.readUInt32BE(4) === 4;
  const hasParent = isShortened || index.includes('..');
  const found: IndexEntry[] = [];
  const path = Buffer.alloc(MAX_PATH_BYTES);
  let last = Buffer.alloc(0);
  let length = 0;
  let position = start;
  for (let entry = 0; entry < count; entry++) {
    const begin = position;
    const type = index.readUInt32BE(begin + MODE_OFFSET) & 0xf000;
    const isWanted = selection !== undefined || type === SUBMODULE || type === FOLDER;
    position += ID_OFFSET + idLength;
    const flags = index.readUInt16BE(position);
    // A second pair of flags follows the first when its second bit is set.
    position += (flags & 0x4000) === 0 ? 2 : 4;
    let kept = 0;
    if (isShortened) {
      const removed = readOffset(index, position);
      position = removed.end;
      kept = length - removed.value;
    }
    const isLong = (flags & 0xfff) === 0xfff;
    length = isLong ? kept + index.indexOf(0, position) - position : flags & 0xfff;
    const end = position + length - kept;
    if (kept < 0 || end < position || length > MAX_PATH_BYTES) throw new Error('A broken index.');
    const mayLeadOut = hasParent || index[position] === SLASH || index[position + 1] === COLON;
    if (mayLeadOut || isWanted) index.copy(path, kept, position, end);
    if (mayLeadOut && LEADING_OUT.test(path.toString('latin1', 0, length))) {
      throw new Error('The index names a file elsewhere, and git would show it.');
    }
    // One to eight zeros fill the entry up.
    position = isShortened ? end + 1 : begin + (((end - begin) >> 3) + 1) * 8;
    if (!isWanted) continue;
    const name = path.subarray(0, selection === 'folders' ? findFolderEnd(path, length) : length);
    // Most files lie in the same folder as the one before.
    if (selection === 'folders' && name.equals(last)) continue;
    last = Buffer.from(name);
    // Git takes a name for what stands in front of a zero.
    found.push({ path: UTF8.decode(name).replace(/\0.*/s, ''), isFolder: type === FOLDER });
  }
  return found;
}

function findFolderEnd(path: Buffer, length: number): number {
  return length === 0 ? 0 : Math.max(0, path.lastIndexOf(SLASH, length - 1));
}

/** A number whose bytes say whether another one follows. */
function readOffset(index: Buffer, start: number): { value: number; end: number } {
  let position = start;
  let byte = index.readUInt8(position++);
  let value = byte & 0x7f;
  while (byte & 0x80) {
    byte = index.readUInt8(position++);
    value = ((value + 1) << 7) | (byte & 0x7f);
  }
  return { value, end: position };
}
