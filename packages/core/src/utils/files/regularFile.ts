// What lies in a project may be anything. A named pipe keeps its reader waiting for ever, after which
// not even a signal ends the process when the read is synchronous; a device has no end.
import { isUtf8 } from 'node:buffer';
import { closeSync, constants, fstatSync, openSync, readSync, type Stats } from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';

/** Fails, instead of waiting, for what is no file, and for more bytes than allowed. */
export function readRegularFile(path: string, maxBytes = MAX_TEXT_BYTES): Buffer {
  const file = openRegularFileSync(path);
  try {
    const { size } = fstatSync(file);
    if (size > maxBytes) throw createTooLargeError(path, maxBytes);
    // One byte more than the file has shows its end without a larger buffer.
    let bytes = Buffer.allocUnsafe(size + 1);
    let length = 0;
    for (;;) {
      const added = readSync(file, bytes, length, bytes.length - length, null);
      if (added === 0) return bytes.subarray(0, length);
      length += added;
      if (length > maxBytes) throw createTooLargeError(path, maxBytes);
      // Some files of the system say that they are empty, and go on for terabytes.
      if (length === bytes.length) {
        bytes = Buffer.concat([bytes], Math.min(length * 2 + FIRST_GROWTH_BYTES, maxBytes + 1));
      }
    }
  } finally {
    closeSync(file);
  }
}

/** Like `readRegularFile`, for UTF-8. */
export function readRegularText(path: string, maxBytes?: number): string {
  return readRegularFile(path, maxBytes).toString('utf8');
}

/**
 * For a text that will be written back with a change in it. Fails for another encoding, in which each letter that UTF-8
 * doesn't know would be lost.
 */
export function readChangeableText(path: string): string {
  const bytes = readRegularFile(path);
  if (isUtf8(bytes)) return bytes.toString('utf8');
  throw new Error(
    `${path} was not changed: it is not written in UTF-8, so some of its letters would be lost. Save it as UTF-8 with your editor, then try again.`,
  );
}

/** For reading. Fails for what is no file. */
export function openRegularFileSync(path: string): number {
  const file = openSync(path, OPEN_FLAGS);
  try {
    assertReadable(path, fstatSync(file));
    return file;
  } catch (error) {
    closeSync(file);
    throw error;
  }
}

/** For reading. Fails for what is no file. */
export async function openRegularFile(path: string): Promise<FileHandle> {
  const file = await open(path, OPEN_FLAGS);
  try {
    assertReadable(path, await file.stat());
    return file;
  } catch (error) {
    await file.close();
    throw error;
  }
}

/** Far more than people write by hand. */
export const MAX_TEXT_BYTES = 16 * 1024 * 1024;
const FIRST_GROWTH_BYTES = 4 * 1024;

// Windows has neither of the two.
const { O_RDONLY, O_NONBLOCK = 0, O_NOCTTY = 0 }: Partial<typeof constants> = constants;
const OPEN_FLAGS = (O_RDONLY ?? 0) | O_NONBLOCK | O_NOCTTY;

function assertReadable(path: string, status: Stats): void {
  if (status.isFile()) return;
  if (status.isDirectory()) throw createError(path, 'EISDIR', 'a folder');
  throw createError(path, 'EINVAL', 'not a regular file');
}

function createTooLargeError(path: string, maxBytes: number): Error {
  return createError(path, 'EFBIG', `larger than ${maxBytes} bytes`);
}

function createError(path: string, code: string, reason: string): NodeJS.ErrnoException {
  return Object.assign(new Error(`${code}: '${path}' is ${reason}`), { code, path });
}
