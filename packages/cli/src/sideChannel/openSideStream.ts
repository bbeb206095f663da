import { constants, createWriteStream, fstatSync, open } from 'node:fs';
import { connect, Socket } from 'node:net';
import type { Writable } from 'node:stream';
import { setTimeout as delay } from 'node:timers/promises';
import { isatty, WriteStream } from 'node:tty';
import { promisify } from 'node:util';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';

/**
 * Opens where an interactive session is mirrored to: a path, or the number of a descriptor that is
 * open already. A named pipe has to have a reader first; `signal` ends the wait for one.
 *
 * An ordinary file stream can't be used for a pipe. Its writes wait in a thread for the reader, and a
 * process with such a thread does not end, not even by `process.exit`.
 */
export async function openSideStream(target: string, signal?: AbortSignal): Promise<Writable> {
  if (/^\d+$/.test(target)) return wrapDescriptor(Number(target));
  if (target.startsWith('\\\\.\\pipe\\')) return connect(target);
  return wrapDescriptor(await openPath(target, signal));
}

async function openPath(path: string, signal: AbortSignal | undefined): Promise<number> {
  const { O_WRONLY, O_CREAT, O_APPEND, O_NONBLOCK = 0 } = constants;
  for (;;) {
    signal?.throwIfAborted();
    try {
      return await promisify(open)(path, O_WRONLY | O_CREAT | O_APPEND | O_NONBLOCK, 0o600);
    } catch (error) {
      // A pipe that nobody reads yet.
      if (!hasErrorCode(error, 'ENXIO')) throw error;
    }
    await delay(RETRY_MS, undefined, { signal });
  }
}

function wrapDescriptor(fd: number): Writable {
  const kind = fstatSync(fd);
  if (kind.isFIFO() || kind.isSocket()) return new Socket({ fd, readable: false, writable: true });
  return isatty(fd) ? new WriteStream(fd) : createWriteStream('', { fd });
}

const RETRY_MS = 100;
