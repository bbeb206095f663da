import { closeSync, constants, openSync } from 'node:fs';
import { setImmediate as nextTurn } from 'node:timers/promises';

/**
 * When the last program in a pseudo-terminal ends, Node.js takes the hang-up for the end of the data
 * and drops what it has not read yet. So we keep the terminal open ourselves until the program is
 * gone and nothing more comes.
 */
export class TerminalHold {
  private readonly pid: number;
  private readonly onProgramGone: () => void;
  private readonly file: number | undefined;
  private timer: NodeJS.Timeout | undefined;
  private wait = FIRST_LOOK_MS;
  private chunks = 0;
  private isReleased = false;

  constructor(pid: number, terminalPath: string | undefined, onProgramGone: () => void) {
    this.pid = pid;
    this.onProgramGone = onProgramGone;
    this.file = openTerminal(terminalPath);
    if (this.file !== undefined) this.lookLater();
  }

  /** A program that prints is alive. */
  dataCame(): void {
    this.chunks++;
    this.wait = FIRST_LOOK_MS;
  }

  release(): void {
    if (this.isReleased) return;
    this.isReleased = true;
    clearTimeout(this.timer);
    if (this.file !== undefined) closeSync(this.file);
  }

  private lookLater(): void {
    this.timer = setTimeout(() => {
      if (!isGone(this.pid)) {
        this.wait = Math.min(2 * this.wait, LONGEST_WAIT_MS);
        this.lookLater();
        return;
      }
      this.onProgramGone();
      void this.releaseWhenEmpty();
    }, this.wait);
  }

  private async releaseWhenEmpty(): Promise<void> {
    for (let quietTurns = 0; quietTurns < 3 && !this.isReleased; quietTurns++) {
      const before = this.chunks;
      await nextTurn();
      if (this.chunks > before) quietTurns = 0;
    }
    this.release();
  }
}

function openTerminal(path: string | undefined): number | undefined {
  if (path === undefined || process.platform === 'win32') return undefined;
  try {
    return openSync(path, constants.O_RDWR | constants.O_NOCTTY);
  } catch {
    // The end of a long output may get lost, no more.
    return undefined;
  }
}

function isGone(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return false;
  } catch {
    return true;
  }
}

const FIRST_LOOK_MS = 5;
const LONGEST_WAIT_MS = 80;
