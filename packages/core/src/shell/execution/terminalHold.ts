import { closeSync, constants, openSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';

/**
 * When the last program in a pseudo-terminal ends, Node.js takes the hang-up for the end of the data
 * and drops what it has not read yet. So we keep the terminal open ourselves until the program is
 * gone and nothing more comes. The module would close it a moment after the program has gone, too,
 * which on a busy machine is before all was read.
 */
export class TerminalHold {
  private readonly pid: number;
  private readonly onProgramGone: () => void;
  private readonly file: number | undefined;
  private readonly letClose: (() => void) | undefined;
  private timer: NodeJS.Timeout | undefined;
  private wait = FIRST_LOOK_MS;
  private chunks = 0;
  private isReleased = false;

  constructor(
    pid: number,
    terminalPath: string | undefined,
    socket: Closable | undefined,
    onProgramGone: () => void,
  ) {
    this.pid = pid;
    this.onProgramGone = onProgramGone;
    this.file = openTerminal(terminalPath);
    if (this.file === undefined) return;
    this.letClose = socket && postponeClosing(socket);
    this.lookLater();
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
    this.letClose?.();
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
    // On a busy machine the system itself takes some time to hand over what was printed.
    let quietLooks = 0;
    while (quietLooks < QUIET_LOOKS && !this.isReleased) {
      const before = this.chunks;
      await delay(FIRST_LOOK_MS);
      quietLooks = this.chunks > before ? 0 : quietLooks + 1;
    }
    this.release();
  }
}

export interface Closable {
  destroy(): unknown;
}

/** Gives the function that lets it happen. */
function postponeClosing(socket: Closable): () => void {
  const destroy = socket.destroy.bind(socket);
  let isWanted = false;
  socket.destroy = () => {
    isWanted = true;
    return socket;
  };
  return () => {
    socket.destroy = destroy;
    if (isWanted) destroy();
  };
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
const QUIET_LOOKS = 5;
