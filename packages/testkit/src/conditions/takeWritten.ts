import type { Readable } from 'node:stream';

/** All that has been written into a stream since the last look. Each `read` may give only a piece of it. */
export function takeWritten(stream: Readable): string {
  let text = '';
  for (let piece = stream.read(); piece !== null; piece = stream.read()) text += String(piece);
  return text;
}
