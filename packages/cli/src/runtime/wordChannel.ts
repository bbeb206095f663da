/**
 * The line between the program and the small parent that waits for it. The channel that Node.js offers for that
 * would be opened before the program runs, while V8 refuses the compiled form of all that it needs, see
 * `scripts/heapOption.ts`.
 */
import type { Socket } from 'node:net';

export interface WordChannel<Word> {
  isOpen: () => boolean;
  /** To one that has just ended nothing is said. */
  tell: (word: Word, told?: () => void) => void;
  /** Closes by itself when either process ends, however that happens. */
  closed: Promise<void>;
}

export function openWordChannel<Told, Heard>(
  socket: Socket,
  hear: (word: Heard) => void,
): WordChannel<Told> {
  const closed = new Promise<void>(resolve => {
    if (socket.closed) resolve();
    else socket.once('close', () => resolve());
  });
  // It closes after one.
  socket.on('error', () => {});
  let rest = '';
  socket.setEncoding('utf8').on('data', (text: string) => {
    const lines = (rest + text).split('\n');
    rest = lines.pop() ?? '';
    for (const line of lines) hear(JSON.parse(line));
  });
  return {
    isOpen: () => socket.writable,
    tell: (word, told = () => {}) => {
      if (socket.writable) socket.write(`${JSON.stringify(word)}\n`, told);
      else told();
    },
    closed,
  };
}
