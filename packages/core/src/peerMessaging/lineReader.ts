import { MAX_FRAME_BYTES } from './peerFrames.ts';

/**
 * Cuts what arrives into lines; blank ones are left out. What is not a line yet has a limit, and is
 * dropped beyond it. Gives the function that takes each piece.
 */
export function createLineReader(
  onLine: (line: string) => void,
  onOverflow: () => void,
): (chunk: string) => void {
  let rest = '';
  return chunk => {
    let start = 0;
    // Only the new piece is searched: a line that comes letter by letter must not cost its square.
    for (let end = chunk.indexOf('\n'); end >= 0; end = chunk.indexOf('\n', start)) {
      const line = rest + chunk.slice(start, end);
      rest = '';
      start = end + 1;
      if (line.trim()) onLine(line);
    }
    rest += chunk.slice(start);
    if (rest.length <= MAX_FRAME_BYTES) return;
    rest = '';
    onOverflow();
  };
}
