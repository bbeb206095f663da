import { fstatSync } from 'node:fs';
import type { Readable } from 'node:stream';
import { FatalConfigError } from '@tarn-code/core/utils/errors/fatalErrors';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';

export type PipedInput = Readable & { isTTY?: boolean; fd?: number };

export interface PipedInputLimits {
  /** Wait no longer for the first byte: a parent may have left its pipe open without a thought. */
  firstByteMs?: number;
  maxBytes?: number;
}

/** The text that is piped into the program; empty when there is none. */
export async function readPipedInput(
  input: PipedInput,
  { firstByteMs, maxBytes = MAX_BYTES }: PipedInputLimits = {},
): Promise<string> {
  if (input.isTTY) return '';
  const chunks = await collect(input, firstByteMs, maxBytes);
  if (!chunks) {
    if (isShellPipe(input)) writeStderrLine(TOO_SLOW);
    return '';
  }
  // At once, because a character may lie in two chunks.
  return new TextDecoder().decode(Buffer.concat(chunks));
}

const MAX_BYTES = 8 * 1_048_576;

/** There a command may just be slow, whose output the user counts on. */
function isShellPipe({ fd }: PipedInput): boolean {
  return fd !== undefined && fstatSync(fd).isFIFO();
}

/** Gives nothing when the first byte did not come in time. */
function collect(
  input: PipedInput,
  firstByteMs: number | undefined,
  maxBytes: number,
): Promise<Buffer[] | undefined> {
  return new Promise((resolve, reject) => {
    const chunks: Buffer[] = [];
    let size = 0;
    const finish = (error?: Error, isLate = false) => {
      clearTimeout(timer);
      input.off('data', take).off('end', finishWithout).off('error', finishWithout);
      input.pause();
      if (error) reject(error);
      else resolve(isLate ? undefined : chunks);
    };
    const take = (chunk: Buffer) => {
      clearTimeout(timer);
      chunks.push(chunk);
      size += chunk.length;
      if (size > maxBytes) finish(new FatalConfigError(TOO_LARGE));
    };
    // A descriptor that can't be read, as in a service without standard input, holds nothing.
    const finishWithout = () => finish();
    // Loading the program may have kept Node.js from looking into the pipe until now.
    const giveUp = () => setImmediate(() => chunks.length === 0 && finish(undefined, true));
    const timer = firstByteMs === undefined ? undefined : setTimeout(giveUp, firstByteMs).unref();
    input.on('data', take).once('end', finishWithout).once('error', finishWithout);
  });
}

const TOO_SLOW =
  'Nothing has come through the pipe in time, so tarn goes on without it. Let a slow command write to a file, and name the file in the prompt.';
const TOO_LARGE =
  'Standard input is larger than 8 MiB. Save it to a file and name the file in the prompt.';
