/*
 * Tells binary files from text by their first 4096 bytes. isBinaryFile opens the file unless it is
 * handed an open one, takes a sample and lets isBinarySample judge it: by a byte order mark, then
 * a zero byte, then the share of control characters. Failures are logged and not thrown.
 */
import { type FileHandle, open } from 'node:fs/promises';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { detectBOM } from './byteOrderMarks.ts';

/** Judges by the beginning of the file. What can't be read counts as text. */
export async function isBinaryFile(file: string | FileHandle): Promise<boolean> {
  const name = typeof file === 'string' ? file : `(open file ${file.fd})`;
  let opened: FileHandle | undefined;
  try {
    // Only a handle opened here goes into `opened`, so the caller's own stays open.
    const handle = typeof file === 'string' ? (opened = await open(file, 'r')) : file;
    return isBinarySample(await readSample(handle));
  } catch (error) {
    log.warn(`Failed to check if file is binary: ${name}`, getErrorMessage(error));
    return false;
  } finally {
    await opened?.close().catch(error => {
      log.warn(`Failed to close file handle for: ${name}`, getErrorMessage(error));
    });
  }
}

export async function readSample(handle: FileHandle): Promise<Buffer> {
  const sample = Buffer.alloc(BINARY_SAMPLE_BYTES);
  // The fixed position 0 reads the beginning wherever the caller's handle stands.
  const { bytesRead } = await handle.read(sample, 0, sample.length, 0);
  return sample.subarray(0, bytesRead);
}

/** Text in UTF-16 or UTF-32 is full of zeros, but begins with a mark. */
export function isBinarySample(bytes: Uint8Array): boolean {
  const sample = bytes.subarray(0, BINARY_SAMPLE_BYTES);
  if (sample.length === 0 || detectBOM(sample)) return false;
  if (sample.includes(0)) return true;
  let controls = 0;
  for (const byte of sample) {
    // Bytes 9 to 13, tab to carriage return, are normal in text.
    if (byte < 9 || (byte >= 14 && byte <= 31)) controls++;
  }
  // In 10 bytes, 3 controls still pass as text and 4 don't.
  return controls / sample.length > MAX_CONTROL_SHARE;
}

const BINARY_SAMPLE_BYTES = 4_096;
const MAX_CONTROL_SHARE = 0.3;
const log = createDebugLogger('FILE_CONTENT');
