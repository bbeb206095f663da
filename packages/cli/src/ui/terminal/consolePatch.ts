/**
 * While the interface draws, a single stray line from a library or a warning of Node.js would tear its
 * frame. Whatever is not ours goes to the debug log.
 */
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { isStdoutClosed } from '@tarn-code/core/utils/process/standardStreams';

type Write = NodeJS.WriteStream['write'];

/** Writes to the terminal itself, whether the guard stands or not. */
export function writeToTerminal(text: string): void {
  // Also sees to it that a terminal which was closed does not end the process.
  if (isStdoutClosed()) return;
  (unguardedWrite ?? process.stdout.write).call(process.stdout, text);
}

let unguardedWrite: Write | undefined;

/** Gives what ends the guard; a second call of that does nothing. */
export function guardOutput(): () => void {
  if (unguardedWrite) return () => {};
  const streams = [process.stdout, process.stderr] as const;
  const originals = streams.map(stream => stream.write);
  unguardedWrite = process.stdout.write;
  const logs = streams.map(stream => {
    const log = createLineLog(stream === process.stdout ? 'stdout' : 'stderr');
    stream.write = createWrite(log.take);
    return log;
  });
  return () => {
    if (!unguardedWrite) return;
    unguardedWrite = undefined;
    for (const [index, stream] of streams.entries()) {
      logs[index]?.flush();
      const original = originals[index];
      if (original) stream.write = original;
    }
  };
}

function createWrite(take: (text: string) => void): Write {
  return (
    chunk: string | Uint8Array,
    encodingOrDone?: BufferEncoding | ((error?: Error | null) => void),
    done?: (error?: Error | null) => void,
  ) => {
    take(typeof chunk === 'string' ? chunk : Buffer.from(chunk).toString());
    const callback = typeof encodingOrDone === 'function' ? encodingOrDone : done;
    if (callback) queueMicrotask(callback);
    return true;
  };
}

function createLineLog(name: string): { take: (text: string) => void; flush: () => void } {
  let pending = '';
  const log = (line: string) => {
    if (line.trim()) logger.debug(`${name}: ${line}`);
  };
  return {
    take: text => {
      const lines = (pending + text).split('\n');
      pending = lines.pop() ?? '';
      for (const line of lines) log(line);
    },
    flush: () => {
      log(pending);
      pending = '';
    },
  };
}

const logger = createDebugLogger('OUTPUT');
