import { useSyncExternalStore } from 'react';

export interface TerminalSize {
  rows: number;
  columns: number;
}

/** One listener for everybody who follows the size, and only while there is somebody. */
export const terminalSizeStore = {
  subscribe(callback: () => void): () => void {
    if (subscribers.size === 0) {
      update();
      process.stdout.on('resize', update);
    }
    subscribers.add(callback);
    return () => {
      subscribers.delete(callback);
      if (subscribers.size === 0) process.stdout.off('resize', update);
    };
  },
  get(): TerminalSize {
    if (subscribers.size === 0) update();
    return size;
  },
};

export function useTerminalSize(): TerminalSize {
  return useSyncExternalStore(terminalSizeStore.subscribe, terminalSizeStore.get);
}

const subscribers = new Set<() => void>();
let size: TerminalSize = { rows: 24, columns: 80 };

function update(): void {
  const { rows = 24, columns = 80 } = process.stdout;
  // A terminal without a window says 0.
  const current = { rows: rows || 24, columns: columns || 80 };
  if (current.rows === size.rows && current.columns === size.columns) return;
  size = current;
  for (const callback of [...subscribers]) callback();
}

/** Gets a sequence through a multiplexer to the terminal around it. */
export function wrapForMultiplexer(sequence: string, env: NodeJS.ProcessEnv = process.env): string {
  if (env['TMUX']) return `\x1bPtmux;${sequence.replaceAll('\x1b', '\x1b\x1b')}\x1b\\`;
  return env['STY'] ? `\x1bP${sequence}\x1b\\` : sequence;
}
