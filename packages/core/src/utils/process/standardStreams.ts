import { fstatSync, writeSync } from 'node:fs';
import { hasErrorCode, normalizeError } from '../errors/errors.ts';
import { sanitizeTerminalText } from '../text/sanitizeText.ts';

/** One whole line per call, in the order of the calls. Lines for a closed pipe are dropped. */
export function writeStdoutLine(text: string): void {
  writeLine(process.stdout, text);
}

/**
 * For people: a refused command or the name of a server may hold sequences that would fill the clipboard of a
 * terminal, or have it type an answer into the shell.
 */
export function writeStderrLine(text: string): void {
  writeLine(process.stderr, sanitizeTerminalText(text));
}

/**
 * For the last moment of the process, in which nothing is written any more that has to wait: lines of `write`
 * are with their reader before this returns. A reader that takes nothing holds it up for a second.
 */
export function writeAtOnce(write: () => void): void {
  isAtOnce = true;
  try {
    write();
  } finally {
    isAtOnce = false;
  }
}

let isAtOnce = false;
const LONGEST_WAIT_MS = 1_000;

function writeLineAtOnce(stream: NodeJS.WriteStream, text: string): void {
  let rest = Buffer.from(`${text}\n`);
  const end = Date.now() + LONGEST_WAIT_MS;
  while (rest.length > 0) {
    try {
      rest = rest.subarray(writeSync(getDescriptor(stream), rest));
    } catch (error) {
      if (!hasErrorCode(error, 'EAGAIN') || Date.now() > end) return;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 10);
    }
  }
}

/** Never fails, whatever state the stream is in. For code that runs while the process goes down. */
export function writeStderrLineSafe(text: string): void {
  ignoreFailure(() => writeStderrLine(text));
}

/** Whether the reader of the output has left, as after `tarn … | head -1`. */
export function isStdoutClosed(): boolean {
  return isClosed(process.stdout);
}

function writeLine(stream: NodeJS.WriteStream, text: string): void {
  if (isClosed(stream)) return;
  // Behind what already waits for a slow reader, it has to wait as well.
  if (isAtOnce && stream.writableLength === 0) writeLineAtOnce(stream, text);
  else stream.write(`${text}\n`);
}

function isClosed(stream: NodeJS.WriteStream): boolean {
  watch(stream);
  return closedStreams.has(stream) || stream.destroyed || !stream.writable;
}

/** Node.js reports a reader that leaves as an event, and ends the process where no code listens. */
function watch(stream: NodeJS.WriteStream): void {
  if (watchedStreams.has(stream)) return;
  watchedStreams.add(stream);
  const descriptor = getDescriptor(stream);
  if (isFile(descriptor)) writeWholeChunks(stream, descriptor);
  stream.on('error', (error: NodeJS.ErrnoException) => {
    closedStreams.add(stream);
    // A full disk behind `tarn … > file` has to be noticed. Errors of stderr have no place to go.
    if (stream === process.stdout && !READER_GONE.has(error.code ?? '')) {
      isOutputLost = true;
      throw new StandardOutputError(error);
    }
  });
}

/** Whether a part of the output could not be written, though its reader may still be there. */
export function hasLostOutput(): boolean {
  return isOutputLost;
}

let isOutputLost = false;

function getDescriptor(stream: NodeJS.WriteStream): 1 | 2 {
  return stream === process.stderr ? 2 : 1;
}

function isFile(descriptor: number): boolean {
  try {
    return fstatSync(descriptor).isFile();
  } catch {
    return false;
  }
}

/**
 * On a disk with too little room the system writes what fits and reports no error. Node.js leaves it at that,
 * and half an answer in a file would look like a whole one.
 */
function writeWholeChunks(stream: NodeJS.WriteStream, descriptor: number): void {
  stream._write = (chunk: Buffer, _encoding, done) => {
    try {
      for (let at = 0; at < chunk.length; ) at += writeSync(descriptor, chunk, at);
    } catch (error) {
      return done(normalizeError(error));
    }
    done();
  };
}

/** It is thrown out of an event, where no caller can catch it, so it ends the process. */
export class StandardOutputError extends Error {
  override name = 'StandardOutputError';

  constructor(cause: Error) {
    super(`The output could not be written: ${cause.message}`, { cause });
  }
}

const watchedStreams = new WeakSet<NodeJS.WriteStream>();
const closedStreams = new WeakSet<NodeJS.WriteStream>();

/** EIO is a terminal that was closed, EOF a pipe on Windows. */
const READER_GONE = new Set([
  'EPIPE',
  'EIO',
  'EOF',
  'ECONNRESET',
  'ERR_STREAM_DESTROYED',
  'ERR_STREAM_WRITE_AFTER_END',
]);

function ignoreFailure(write: () => void): void {
  try {
    write();
  } catch {
    // There is nowhere left to report it.
  }
}
