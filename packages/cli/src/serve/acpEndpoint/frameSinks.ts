import type { Response } from 'express';
import type { WebSocket } from 'ws';
import type { FrameSink } from './frameLane.ts';

export function createSocketSink(socket: WebSocket): FrameSink {
  return {
    // Called back when the text has left this process: until then the client is behind.
    send: text =>
      new Promise(resolve => {
        if (socket.readyState !== socket.OPEN) resolve(false);
        else socket.send(text, error => resolve(!error));
      }),
    close(reason = '') {
      socket.close(TRY_AGAIN_LATER, cutReason(reason));
      // A client that doesn't read won't answer either.
      setTimeout(() => socket.terminate(), FAREWELL_MS).unref();
    },
  };
}

/** A stream over HTTP, which carries one frame in each event. It is open at once, however long nothing comes. */
export function createStreamSink(response: Response): FrameSink {
  response.set({
    'Content-Type': 'text/event-stream',
    'Cache-Control': 'no-cache, no-transform',
    'X-Accel-Buffering': 'no',
  });
  response.flushHeaders();
  const heartbeat = setInterval(() => {
    if (!response.writableNeedDrain) response.write(':\n\n');
  }, HEARTBEAT_MS).unref();
  const waiting = new Set<(isTaken: boolean) => void>();
  response.on('error', () => {});
  response.once('close', () => {
    clearInterval(heartbeat);
    for (const settle of waiting) settle(false);
  });
  return {
    send: text =>
      new Promise(resolve => {
        if (response.writableEnded || response.destroyed) {
          resolve(false);
          return;
        }
        const settle = (isTaken: boolean) => {
          waiting.delete(settle);
          resolve(isTaken);
        };
        waiting.add(settle);
        response.write(`data: ${text}\n\n`, error => settle(!error));
      }),
    close: () => void response.end(),
  };
}

/** A reason may have 123 bytes. */
export function cutReason(reason: string): string {
  return reason.replace(/[^ -~]/g, '').slice(0, 120);
}

const TRY_AGAIN_LATER = 1013;
const FAREWELL_MS = 1_000;
const HEARTBEAT_MS = 15_000;
