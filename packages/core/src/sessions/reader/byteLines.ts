import { closeSync, readSync } from 'node:fs';
import { openRegularFileSync } from '../../utils/files/regularFile.ts';

export interface ByteLine {
  /** Of its first byte in the file. */
  offset: number;
  /** Without the line feed. Valid until the next line is asked for. */
  bytes: Buffer;
}

/**
 * The lines of a file, up to a size, without decoding them: most are not wanted, and places in a file
 * count in bytes. Each piece is read at once, since waiting for the thread pool takes longer than
 * reading. Who reads a whole transcript pauses between the lines.
 */
export function* readByteLines(path: string, size: number = Infinity): Generator<ByteLine> {
  const file = openRegularFileSync(path);
  try {
    const buffer = Buffer.allocUnsafe(CHUNK_BYTES);
    let pending: Buffer[] = [];
    let lineStart = 0;
    for (let position = 0; position < size; ) {
      const length = Math.min(CHUNK_BYTES, size - position);
      const chunk = buffer.subarray(0, readSync(file, buffer, 0, length, position));
      if (chunk.length === 0) break;
      let start = 0;
      for (let end = chunk.indexOf(LINE_FEED); end >= 0; end = chunk.indexOf(LINE_FEED, start)) {
        const piece = chunk.subarray(start, end);
        const bytes = pending.length > 0 ? Buffer.concat([...pending, piece]) : piece;
        yield { offset: lineStart, bytes };
        pending = [];
        start = end + 1;
        lineStart = position + start;
      }
      if (start < chunk.length) pending.push(Buffer.from(chunk.subarray(start)));
      position += chunk.length;
    }
    if (pending.length > 0) yield { offset: lineStart, bytes: Buffer.concat(pending) };
  } finally {
    closeSync(file);
  }
}

const CHUNK_BYTES = 64 * 1024;
const LINE_FEED = 0x0a;
