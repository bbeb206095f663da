import { closeSync, fstatSync, readSync } from 'node:fs';
import { openRegularFileSync } from '../../utils/files/regularFile.ts';

/** Of lines that were written together until the disk was full, some may stand whole at the end of the file. */
export function findWrittenLines(path: string, lines: readonly string[]): ReadonlySet<string> {
  const length = lines.reduce((sum, line) => sum + Buffer.byteLength(line) + 1, 1);
  try {
    const file = openRegularFileSync(path);
    try {
      const start = Math.max(0, fstatSync(file).size - length);
      const bytes = Buffer.alloc(length);
      const end = bytes.subarray(0, readSync(file, bytes, 0, length, start)).toString('utf8');
      const found = new Set(end.split('\n'));
      return new Set(lines.filter(line => found.has(line)));
    } finally {
      closeSync(file);
    }
  } catch {
    // Without a file nothing was written.
    return new Set();
  }
}
