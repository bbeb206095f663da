import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import type { DaemonRequests } from '../transport/requests.ts';

/** What is no output of the program, and nothing that was typed. */
export const TERMINAL_CONTROL_PREFIX = '\u0000tarn:';

/** Why a connection is closed. Of the numbers that are free for programs. */
export const TERMINAL_GONE = 4_404;

export interface TerminalListeners {
  /** First what was written of late, then whatever comes. */
  onOutput: (text: string) => void;
  onExit?: (exitCode: number) => void;
  /** The program doesn't read. What was typed last is lost, and may be sent again. */
  onBackpressure?: () => void;
  /** The connection has ended. The program goes on, and can be opened again, unless it is gone. */
  onClose?: (isGone: boolean) => void;
}

/** A shell on the daemon's machine, as one tab has it. */
export class DaemonTerminal {
  private readonly socket: WebSocket;

  private constructor(socket: WebSocket) {
    this.socket = socket;
  }

  static async open(
    requests: Pick<DaemonRequests, 'openSocket'>,
    path: string,
    listeners: TerminalListeners,
  ): Promise<DaemonTerminal> {
    const socket = await requests.openSocket(path, opening => listen(opening, listeners));
    return new DaemonTerminal(socket);
  }

  write(text: string): void {
    this.socket.send(text);
  }

  resize(cols: number, rows: number): void {
    this.control({ type: 'resize', cols, rows });
  }

  /** Ends the shell, with all that was started in it. */
  release(): void {
    this.control({ type: 'release' });
  }

  /** Leaves it as it is. */
  close(): void {
    this.socket.close();
  }

  private control(command: object): void {
    this.socket.send(TERMINAL_CONTROL_PREFIX + JSON.stringify(command));
  }
}

function listen(socket: WebSocket, listeners: TerminalListeners): void {
  socket.addEventListener('message', ({ data }) => take(String(data), listeners));
  socket.addEventListener('close', ({ code }) => listeners.onClose?.(code === TERMINAL_GONE));
}

function take(text: string, { onOutput, onExit, onBackpressure }: TerminalListeners): void {
  if (!text.startsWith(TERMINAL_CONTROL_PREFIX)) {
    onOutput(text);
    return;
  }
  const frame = parseJson(text.slice(TERMINAL_CONTROL_PREFIX.length));
  const type = readText(frame, 'type');
  if (type === 'exit') onExit?.(Number(readMember(frame, 'exitCode')));
  else if (type === 'backpressure') onBackpressure?.();
}
