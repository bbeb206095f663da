import type { Readable } from 'node:stream';

/**
 * Calls `take` with each line. The module of Node.js for this also ends lines at U+2028, which may stand
 * in a JSON text as it is.
 *
 * @returns to be called at the end of the stream, for a last line without a line break
 */
export function readLines(stream: Readable, take: (line: string) => void): () => void {
  // A long line arrives in many pieces, which are put together only once.
  let pieces: string[] = [];
  const endLine = () => {
    const line = pieces.join('');
    pieces = [];
    take(line);
  };
  stream.setEncoding('utf8');
  stream.on('data', (chunk: string) => {
    const [rest = '', ...lines] = chunk.split('\n');
    pieces.push(rest);
    for (const line of lines) {
      endLine();
      pieces.push(line);
    }
  });
  return endLine;
}
