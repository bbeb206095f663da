import type { Writable } from 'node:stream';
import { isStdoutClosed } from '@tarn-code/core/utils/process/standardStreams';

/** Done when a slow reader has taken what was written so far, or is gone. */
export function waitUntilWritten(stream: Writable = process.stdout): Promise<void> {
  if (stream === process.stdout && isStdoutClosed()) return Promise.resolve();
  if (stream.destroyed || !stream.writable) return Promise.resolve();
  return new Promise(resolve => {
    stream.write('', () => resolve());
  });
}
