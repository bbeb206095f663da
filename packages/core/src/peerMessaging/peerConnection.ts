/** One sender at the inbox. It gets no word back: whoever has no token learns nothing. */
import type { Socket } from 'node:net';
import { createLineReader } from './lineReader.ts';
import type { PeerOrigin } from './peerAuthentication.ts';
import { type PeerFrame, parsePeerAuthLine, parsePeerFrame } from './peerFrames.ts';

export interface ConnectionHost {
  authenticate(token: string): PeerOrigin | undefined;
  take(frame: PeerFrame, origin: PeerOrigin): void;
  /** Told how much has come. It may keep the sender waiting. */
  pace(socket: Socket, length: number): void;
}

/**
 * Lets all senders together have a part of our time, and the user's keys the rest. No honest sender ever
 * comes near the limit.
 */
export function createPace(): ConnectionHost['pace'] {
  let length = 0;
  const waiting = new Set<Socket>();
  const goOn = () => {
    length = 0;
    for (const socket of waiting) socket.resume();
    waiting.clear();
  };
  return (socket, added) => {
    if (length === 0) setTimeout(goOn, SLICE_MS).unref();
    length += added;
    if (length < MAX_SLICE_LENGTH) return;
    socket.pause();
    waiting.add(socket);
  };
}

const SLICE_MS = 50;
const MAX_SLICE_LENGTH = 512 * 1024;

export function serveConnection(socket: Socket, host: ConnectionHost): void {
  let origin: PeerOrigin | undefined;
  let frameCount = 0;
  const end = () => void socket.destroy();
  let silence = setTimeout(end, AUTH_TIMEOUT_MS).unref();
  const waitOn = () => {
    clearTimeout(silence);
    silence = setTimeout(end, IDLE_TIMEOUT_MS).unref();
  };
  const read = createLineReader(
    line => {
      // The lines of one piece go on after the end.
      if (socket.destroyed) return;
      if (!origin) {
        const token = parsePeerAuthLine(line);
        origin = token === undefined ? undefined : host.authenticate(token);
        return origin ? waitOn() : end();
      }
      if (++frameCount > MAX_FRAMES) return end();
      const frame = parsePeerFrame(line);
      if (frame) host.take(frame, origin);
      waitOn();
    },
    // The rest of the line would be read as a new one.
    end,
  );
  // Decoded as a stream: a character may come in two pieces.
  socket.setEncoding('utf8').on('data', (text: string) => {
    read(text);
    host.pace(socket, text.length);
  });
  socket.on('error', end).on('close', () => clearTimeout(silence));
}

const AUTH_TIMEOUT_MS = 5_000;
/** There is room for a few senders only. One that has more to say later can come again. */
const IDLE_TIMEOUT_MS = 60_000;
const MAX_FRAMES = 64;
