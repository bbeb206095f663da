import { type BigIntStats, lstatSync, type Stats, statSync } from 'node:fs';
import { hasErrorCode } from '../errors/errors.ts';

// A change of a file takes a dozen looks at it. Each takes microseconds here, and a hundred times as
// long on the way through the threads of Node.js.

/** Nothing where there is no file. Follows links. */
export function readFileStatus(path: string): Stats | undefined {
  return ifPresent(() => statSync(path, QUIET));
}

/** With the exact numbers by which a file is recognised. */
export function readExactStatus(path: string): BigIntStats | undefined {
  return ifPresent(() => statSync(path, { ...QUIET, bigint: true }));
}

/** Another text whenever the file was written or replaced; empty without one. */
export function readFileState(path: string): string {
  const status = readExactStatus(path);
  return status ? [status.ino, status.size, status.mtimeNs].join(' ') : '';
}

/** A link counts as present, wherever it leads. */
export function readEntryStatus(path: string): Stats | undefined {
  return ifPresent(() => lstatSync(path, QUIET));
}

/** An error that nobody reads takes longer than the look itself. */
const QUIET = { throwIfNoEntry: false } as const;

function ifPresent<Status>(read: () => Status | undefined): Status | undefined {
  try {
    return read();
  } catch (error) {
    // What lies below a file is not there either, nor is anything with a name longer than the system allows.
    if (hasErrorCode(error, 'ENOTDIR', 'ENAMETOOLONG')) return undefined;
    throw error;
  }
}
