import { writeSync } from 'node:fs';
import type { loadTerminalModule } from '@tarn-code/core/shell/execution/terminalRun';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { readMember } from '@tarn-code/core/utils/json/members';
import { endTerminalSession } from './terminalSession.ts';

type TerminalModule = NonNullable<Awaited<ReturnType<typeof loadTerminalModule>>>;
export type Pty = ReturnType<TerminalModule['spawn']>;

export type WriteResult = 'written' | 'backpressure' | 'unavailable';

export interface TerminalExit {
  exitCode: number;
  signal?: number | undefined;
}

export interface TerminalSnapshot {
  output: string;
  exited: boolean;
  exitCode?: number;
}

/** A shell on the daemon's machine, with what it has written of late. */
export class WebTerminal {
  readonly outputListeners = new Set<(text: string) => void>();
  readonly exitListeners = new Set<(exit: TerminalExit) => void>();
  private readonly pty: Pty;
  private readonly subscriptions: ReadonlyArray<{ dispose: () => void }>;
  private readonly buffer: string[] = [];
  private bufferedChars = 0;
  private exitCode: number | undefined;
  private readonly waitingInput: Buffer[] = [];
  private unacknowledgedInputBytes = 0;
  private isWriting = false;
  /** Tabs that are behind. The program waits for the slowest. */
  private readonly slowReaders = new Set<object>();

  constructor(pty: Pty) {
    this.pty = pty;
    this.subscriptions = [
      pty.onData(text => this.takeOutput(text)),
      pty.onExit(({ exitCode, signal }) => this.noteExit({ exitCode, signal })),
    ];
  }

  get hasExited(): boolean {
    return this.exitCode !== undefined;
  }

  readSnapshot(): TerminalSnapshot {
    const { exitCode } = this;
    const output = this.buffer.join('');
    return { output, exited: this.hasExited, ...(exitCode !== undefined && { exitCode }) };
  }

  /**
   * What the program has not read yet waits here, up to a limit. Ctrl-C and its like are never refused, and
   * come before it: they are how the user gets out of such a program.
   */
  write(input: string): WriteResult {
    if (this.hasExited) return 'unavailable';
    const bytes = Buffer.from(input);
    const isRecovery = RECOVERY_CONTROLS.has(input);
    if (!isRecovery) {
      const total = this.unacknowledgedInputBytes + bytes.length;
      const isFull = this.unacknowledgedInputBytes > 0 && total > MAX_UNACKNOWLEDGED_INPUT_BYTES;
      if (isFull) return 'backpressure';
      this.unacknowledgedInputBytes = total;
    }
    // There, writing doesn't block.
    if (process.platform === 'win32') {
      this.pty.write(input);
      this.acknowledge(bytes.length, isRecovery);
      return 'written';
    }
    if (isRecovery) this.waitingInput.unshift(bytes);
    else this.waitingInput.push(bytes);
    if (!this.isWriting) this.writeNext();
    return 'written';
  }

  resize(cols: number, rows: number): void {
    if (!this.hasExited) this.pty.resize(cols, rows);
  }

  hold(reader: object): void {
    this.slowReaders.add(reader);
    if (!this.hasExited) this.pty.pause();
  }

  unhold(reader: object): void {
    if (this.slowReaders.delete(reader) && this.slowReaders.size === 0) this.pty.resume();
  }

  /** With all that was started in it. The number of a shell that has exited may be a stranger's by now. */
  async end(): Promise<void> {
    const { hasExited, pty } = this;
    const exit = { exitCode: 143, signal: 15 };
    if (!hasExited) for (const listener of this.exitListeners) listener(exit);
    for (const subscription of this.subscriptions) subscription.dispose();
    this.outputListeners.clear();
    this.exitListeners.clear();
    this.waitingInput.length = 0;
    if (hasExited) return;
    // What nobody reads would keep the shell from ending.
    pty.resume();
    if (process.platform === 'win32') pty.kill();
    else await endTerminalSession(pty.pid, () => pty.kill());
  }

  /**
   * Never by `pty.write`: it blocks the whole daemon for as long as a program doesn't read. In pieces, the
   * system says that there is no room. At once and not in the background: the number of a terminal that has
   * just closed may be that of another file a moment later.
   */
  private writeNext(): void {
    const [next] = this.waitingInput;
    const socket = Reflect.get(this.pty, '_socket');
    this.isWriting = next !== undefined && readMember(socket, 'destroyed') !== true;
    if (!next || !this.isWriting) return;
    let written: number;
    try {
      written = writeSync(Reflect.get(this.pty, 'fd'), next.subarray(0, INPUT_PIECE_BYTES));
    } catch (error) {
      if (hasErrorCode(error, 'EAGAIN')) {
        setTimeout(() => this.writeNext(), RETRY_MS);
        return;
      }
      written = next.length;
    }
    if (written < next.length) this.waitingInput[0] = next.subarray(written);
    else this.waitingInput.shift();
    this.acknowledge(written, RECOVERY_CONTROLS.has(String(next)));
    setImmediate(() => this.writeNext());
  }

  private acknowledge(bytes: number, isRecovery: boolean): void {
    if (!isRecovery) this.unacknowledgedInputBytes -= bytes;
  }

  private takeOutput(text: string): void {
    this.retain(text);
    for (const listener of this.outputListeners) listener(text);
  }

  /** Key presses come back one by one: they go to the last piece, or there would be a million of them. */
  private retain(text: string): void {
    const last = this.buffer.length - 1;
    if ((this.buffer[last]?.length ?? MAX_PIECE_CHARS) < MAX_PIECE_CHARS) this.buffer[last] += text;
    else this.buffer.push(text);
    this.bufferedChars += text.length;
    while (this.bufferedChars > MAX_RETAINED_CHARS) {
      const oldest = this.buffer.shift() ?? '';
      this.bufferedChars -= oldest.length;
      this.cutAtLine();
    }
  }

  /** Half a line, or half a colour code, would spoil the screen of a tab that comes back. */
  private cutAtLine(): void {
    const [first = ''] = this.buffer;
    const end = first.indexOf('\n') + 1;
    if (end === 0) return;
    this.buffer[0] = first.slice(end);
    this.bufferedChars -= end;
  }

  private noteExit(exit: TerminalExit): void {
    this.exitCode = exit.exitCode;
    this.waitingInput.length = 0;
    for (const listener of this.exitListeners) listener(exit);
  }
}

/** Ctrl-C, Ctrl-D, Ctrl-Z and Ctrl-\. */
const RECOVERY_CONTROLS: ReadonlySet<string> = new Set(['\u0003', '\u0004', '\u001a', '\u001c']);
export const MAX_UNACKNOWLEDGED_INPUT_BYTES = 1024 * 1024;
const INPUT_PIECE_BYTES = 64 * 1024;
const RETRY_MS = 5;
const MAX_RETAINED_CHARS = 1024 * 1024;
const MAX_PIECE_CHARS = 16 * 1024;
