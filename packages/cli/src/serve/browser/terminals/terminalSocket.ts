/*
 * Joins one WebSocket to one terminal of the registry. What is typed and what the shell writes
 * travel as plain text; texts that begin with the control prefix carry JSON, such as `resize`
 * inwards and `exit` outwards. A socket that falls behind holds the program until it has caught up
 * or is cut off, and its closing takes back what it had registered.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import type { WebSocket } from 'ws';
import {
  TERMINAL_CONTROL_PREFIX,
  TERMINAL_GONE,
} from '../../../daemonClient/session/daemonTerminal.ts';
import type { WebTerminalRegistry } from './webTerminalRegistry.ts';

export type TerminalControl = { type: 'release' } | { type: 'resize'; cols: number; rows: number };

/** A text from a tab is what was typed, unless it begins as nobody types. */
export function parseControl(text: string): TerminalControl | undefined {
  if (!text.startsWith(TERMINAL_CONTROL_PREFIX)) return undefined;
  const control = parseJson(text.slice(TERMINAL_CONTROL_PREFIX.length));
  if (!isRecord(control)) return undefined;
  const { type, cols, rows } = control;
  if (type === 'release') return { type };
  if (type !== 'resize' || !isTerminalDimension(cols) || !isTerminalDimension(rows))
    return undefined;
  return { type, cols, rows };
}

/**
 * Whole numbers from 1 to 1,000: 0, 80.5 and the text "80" are refused.
 */
export function isTerminalDimension(value: unknown): value is number {
  return (
    typeof value === 'number' &&
    Number.isInteger(value) &&
    value > 0 &&
    value <= MAX_TERMINAL_DIMENSION
  );
}

/** One tab of a terminal. It first gets what was written of late, and then whatever comes. */
export function serveTerminalSocket(
  socket: WebSocket,
  terminals: WebTerminalRegistry,
  id: string,
): void {
  const terminal = terminals.get(id);
  if (!terminal) {
    socket.close(TERMINAL_GONE, 'There is no such terminal.');
    return;
  }
  const control = (type: string, more: object = {}) =>
    socket.send(TERMINAL_CONTROL_PREFIX + JSON.stringify({ type, ...more }));
  // Set from the moment this tab holds the program, so it also tells `send` not to hold it twice.
  let cutOff: NodeJS.Timeout | undefined;
  const send = (text: string) => {
    if (socket.readyState !== socket.OPEN) return;
    socket.send(text, () => {
      // Resuming waits for half the limit: held above 1,048,576 bytes, released at 524,288. With a
      // single mark the program would stop and start with nearly each piece.
      if (!cutOff || socket.bufferedAmount > MAX_UNSENT_BYTES / 2) return;
      clearTimeout(cutOff);
      cutOff = undefined;
      terminal.unhold(socket);
    });
    if (cutOff || socket.bufferedAmount <= MAX_UNSENT_BYTES) return;
    terminal.hold(socket);
    // One tab that doesn't read must not hold up the program for ever. It may come again.
    cutOff = setTimeout(() => socket.terminate(), SLOW_READER_MS).unref();
  };

  // Nothing is awaited between the snapshot and the listener, so no output can fall between them
  // or arrive twice.
  const { output, exited, exitCode } = terminal.readSnapshot();
  if (output) send(output);
  const detach = terminals.addOutputListener(id, send);
  const tellExit = (exit: { exitCode: number }) => {
    if (socket.readyState === socket.OPEN) control('exit', { exitCode: exit.exitCode });
  };
  if (exited) tellExit({ exitCode: exitCode ?? 0 });
  else terminal.exitListeners.add(tellExit);

  socket.on('message', data => {
    const text = String(data);
    const command = parseControl(text);
    // A text with the prefix that can't be read matches no branch and is dropped; it is never
    // typed into the shell.
    if (command?.type === 'release') terminals.release(id);
    else if (command) terminal.resize(command.cols, command.rows);
    else if (!text.startsWith(TERMINAL_CONTROL_PREFIX)) {
      const result = terminal.write(text);
      // The tab shows it, and may send the text again.
      if (result !== 'written') control(result);
    }
  });
  // Without `unhold`, a tab that closed while behind would keep the program paused for the others.
  socket.on('close', () => {
    clearTimeout(cutOff);
    terminal.exitListeners.delete(tellExit);
    detach?.();
    terminal.unhold(socket);
  });
}

const MAX_TERMINAL_DIMENSION = 1_000;
const MAX_UNSENT_BYTES = 1024 * 1024;
const SLOW_READER_MS = 5_000;
