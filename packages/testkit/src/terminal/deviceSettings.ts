import { spawnSync } from 'node:child_process';
import { closeSync, constants, openSync } from 'node:fs';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { IPty } from '@lydell/node-pty';
import { isRunning } from '../conditions/isRunning.ts';

/**
 * Waits for a program's end and then reads how it left the line settings of its terminal. Windows has
 * none, and macOS takes the terminal away too early; both give an empty list. So does a program whose end
 * no longer interests: most tests close their terminal, and each look costs a process.
 */
export function watchDeviceSettings(
  pty: IPty,
  isOfInterest: () => boolean,
  ended: (settingsLeft: string[]) => void,
): void {
  const device = '_pty' in pty && typeof pty._pty === 'string' ? pty._pty : undefined;
  if (process.platform !== 'linux' || !device) {
    pty.onExit(() => ended([]));
    return;
  }
  // The settings last as long as somebody has the terminal open. The library tells of the end only
  // when nobody has, so that the process itself must be watched.
  const file = openSync(device, constants.O_RDWR | constants.O_NOCTTY);
  const watch = setInterval(() => {
    if (isRunning(pty.pid)) return;
    clearInterval(watch);
    ended(isOfInterest() ? readChangedSettings(file) : []);
    void untilQuiet(pty).then(() => closeSync(file));
  }, WATCH_INTERVAL_MS);
}

/** Many terminals are open at a time, and each look reads a file. */
const WATCH_INTERVAL_MS = 40;

/** With the terminal closed, Node.js would drop what it has not read yet. */
async function untilQuiet(pty: IPty): Promise<void> {
  let chunks = 0;
  const listener = pty.onData(() => chunks++);
  for (let quietTurns = 0; quietTurns < 3; quietTurns++) {
    const before = chunks;
    await nextTurn();
    if (chunks > before) quietTurns = 0;
  }
  listener.dispose();
}

function readChangedSettings(device: number): string[] {
  const { stdout } = spawnSync('stty', ['-a'], { stdio: [device, 'pipe', 'ignore'] });
  const switchedOff = String(stdout)
    .split(/\s+/)
    .filter(word => EXPECTED_SETTINGS.includes(word.slice(1)));
  return switchedOff.map(word => `terminal setting ${word}`);
}

/** What a shell needs: lines, echo, Ctrl-C, and line feeds that begin at the left. */
const EXPECTED_SETTINGS = ['icanon', 'echo', 'isig', 'icrnl', 'opost'];
