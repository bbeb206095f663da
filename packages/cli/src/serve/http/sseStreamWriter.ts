import { once } from 'node:events';
import type { DaemonEventEnvelope } from '@tarn-code/acp-bridge/events/eventTypes';
import type { Response } from 'express';
import { formatSseFrame, SSE_HEARTBEAT_FRAME } from './sseFrames.ts';

/** Writes events until their source ends or the client has gone, no faster than the client reads. */
export async function writeSseStream(
  response: Response,
  events: AsyncIterable<DaemonEventEnvelope>,
  signal: AbortSignal,
): Promise<void> {
  response.set({
    'Content-Type': 'text/event-stream',
    'Cache-Control': 'no-cache, no-transform',
    Connection: 'keep-alive',
    // Some proxies hold back what they could compress or collect.
    'X-Accel-Buffering': 'no',
  });
  response.flushHeaders();
  // Proxies close a connection on which nothing comes.
  const heartbeat = setInterval(() => {
    if (!response.writableNeedDrain) response.write(SSE_HEARTBEAT_FRAME);
  }, HEARTBEAT_MS);
  try {
    for await (const event of events) {
      if (!response.write(formatSseFrame(event))) await once(response, 'drain', { signal });
    }
  } catch (error) {
    if (!signal.aborted) throw error;
  } finally {
    clearInterval(heartbeat);
    response.end();
  }
}

const HEARTBEAT_MS = 15_000;
