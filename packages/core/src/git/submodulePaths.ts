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
    return index.includes(SUBMODULE_MODE) ? readEntries(index, usesLongIds ? 32 : 20) : [];
  });
}

/** Some repositories have millions of files. */
const MAX_INDEX_BYTES = 256 * 1024 ** 2;
const SUBMODULE_MODE = Buffer.from([0, 0, 0o340, 0]);
/** Fails for any other text. */
const UTF8 = new TextDecoder('utf-8', { fatal: true });
const HEADER_LENGTH = 12;
const MODE_OFFSET = 24;
const ID_OFFSET = 40;

function readEntries(index: Buffer, idLength: number): string[] {
  const version = index.readUInt32BE(4);
  const count = index.readUInt32BE(8);
  const found: string[] = [];
  let position = HEADER_LENGTH;
  let path: Uint8Array = Buffer.alloc(0);
  for (let entry = 0; entry < count; entry++) {
    const start = position;
    const isSubmodule = index.subarray(start + MODE_OFFSET, start + MODE_OFFSET + 4);
    position += ID_OFFSET + idLength;
    // A second pair of flags follows the first when its second bit is set.
    position += (index.readUInt16BE(position) & 0x4000) === 0 ? 2 : 4;
    if (version === 4) {
      const removed = readOffset(index, position);
      position = removed.end;
      const end = index.indexOf(0, position);
      path = Buffer.concat([
        path.subarray(0, path.length - removed.value),
        index.subarray(position, end),
      ]);
      position = end + 1;
    } else {
      const end = index.indexOf(0, position);
      path = index.subarray(position, end);
      // One to eight zeros fill the entry up.
      position = start + (((end - start) >> 3) + 1) * 8;
    }
    if (isSubmodule.equals(SUBMODULE_MODE)) found.push(UTF8.decode(path));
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
