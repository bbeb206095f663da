import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { readRegularFile } from '../utils/files/regularFile.ts';

/**
 * The submodules of a repository by their paths in the work tree. Reads the index, since git follows
 * what stands there, whatever `.gitmodules` says.
 */
export function readSubmodulePaths(gitFolder: string, usesLongIds: boolean): string[] {
  // Some repositories keep the greater part of the index in a second file.
  const names = readdirSync(gitFolder).filter(name => /^(?:index|sharedindex\..*)$/.test(name));
  return names.flatMap(name => {
    const index = readRegularFile(join(gitFolder, name), MAX_INDEX_BYTES);
    if (index.length === 0) return [];
    const blocks = [{ start: HEADER_LENGTH, count: index.readUInt32BE(8) }, ...findBlocks(index)];
    return blocks.flatMap(block => readEntries(index, block, usesLongIds ? 32 : 20));
  });
}

/** Some repositories have millions of files. */
const MAX_INDEX_BYTES = 256 * 1024 ** 2;
/** Fails for any other text. */
const UTF8 = new TextDecoder('utf-8', { fatal: true });
const HEADER_LENGTH = 12;
const MODE_OFFSET = 24;
const ID_OFFSET = 40;
const MAX_PATH_BYTES = 64 * 1024;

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
function readEntries(index: Buffer, { start, count }: EntryBlock, idLength: number): string[] {
  const isShortened = index.readUInt32BE(4) === 4;
  const found: string[] = [];
  const path = Buffer.alloc(MAX_PATH_BYTES);
  let length = 0;
  let position = start;
  for (let entry = 0; entry < count; entry++) {
    const begin = position;
    const isSubmodule = (index.readUInt32BE(begin + MODE_OFFSET) & 0xf000) === 0xe000;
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
    if (isShortened || isSubmodule) index.copy(path, kept, position, end);
    // One to eight zeros fill the entry up.
    position = isShortened ? end + 1 : begin + (((end - begin) >> 3) + 1) * 8;
    // Git takes a name for what stands in front of a zero.
    if (isSubmodule) found.push(UTF8.decode(path.subarray(0, length)).replace(/\0.*/s, ''));
  }
  return found;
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
