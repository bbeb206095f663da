import { randomUUID } from 'node:crypto';
import type { DaemonEventEnvelope } from '@tarn-code/acp-bridge/events/eventTypes';
import type { Response } from 'express';
import type { DaemonLog } from '../log/daemonLog.ts';
import { boundedDiagnosticString, formatSseFrame, SSE_HEARTBEAT_FRAME } from './sseFrames.ts';

export interface StreamDescription {
  sessionId: string;
  clientId?: string | undefined;
  /** Why the client connects, and which stream this one replaces, in the client's own words. */
  connectReason?: string | undefined;
  previousStreamId?: string | undefined;
}

/** The events of a session on their way to one client, no faster than the client reads. */
export class SseStream {
  readonly id = randomUUID();
  /** How often the client was too slow for what there was to say. */
  backpressureCount = 0;
  private closeReason: string | undefined;
  private readonly response: Response;
  private readonly description: StreamDescription;
  private readonly log: DaemonLog;

  constructor(response: Response, description: StreamDescription, log: DaemonLog) {
    this.response = response;
    this.description = description;
    this.log = log;
  }

  /** Ends with the events, or when the client has gone. */
  async write(events: AsyncIterable<DaemonEventEnvelope>, isTrusted: boolean): Promise<void> {
    const { response } = this;
    response.set({
      'Content-Type': 'text/event-stream',
      'Cache-Control': 'no-cache, no-transform',
      Connection: 'keep-alive',
      // Some proxies hold back what they could compress or collect.
      'X-Accel-Buffering': 'no',
      'X-Tarn-Stream-Id': this.id,
    });
    openStreams++;
    const noteError = (error: Error) => this.noteSocketError(error);
    response.on('error', noteError);
    response.flushHeaders();
    // Proxies close a connection on which nothing comes.
    const heartbeat = setInterval(() => {
      if (!response.writableNeedDrain) response.write(SSE_HEARTBEAT_FRAME);
    }, HEARTBEAT_MS);
    try {
      for await (const event of events) {
        const result = await this.writeFrame(formatSseFrame(event, isTrusted));
        if (result === 'closed') break;
      }
    } finally {
      openStreams--;
      clearInterval(heartbeat);
      response.end();
      this.noteEnd('events_ended');
    }
  }

  /** At most one frame waits here; what comes after it waits with the subscription, within its limits. */
  private writeFrame(frame: string): Promise<'settled' | 'closed'> | 'settled' | 'closed' {
    const { response } = this;
    if (response.writableEnded || response.destroyed) return 'closed';
    // Frames that are there at the same moment leave in one piece.
    if (response.writableCorked === 0) {
      response.cork();
      process.nextTick(() => {
        if (!response.writableEnded) response.uncork();
      });
    }
    if (response.write(frame)) return 'settled';
    this.backpressureCount++;
    return new Promise(resolve => {
      const settle = (result: 'settled' | 'closed') => () => {
        for (const [name, listener] of listeners) response.off(name, listener);
        resolve(result);
      };
      const listeners = [
        ['drain', settle('settled')],
        ['close', settle('closed')],
        ['error', settle('closed')],
      ] as const;
      for (const [name, listener] of listeners) response.on(name, listener);
    });
  }

  private noteSocketError(error: Error): void {
    if (this.closeReason !== undefined) return;
    this.closeReason = 'socket_error';
    this.log.error('SSE socket error', { error, ...this.describe() });
  }

  private noteEnd(reason: string): void {
    this.closeReason ??= this.response.destroyed ? 'client_gone' : reason;
    const { closeReason, backpressureCount } = this;
    this.log.debug('SSE stream closed', { ...this.describe(), closeReason, backpressureCount });
  }

  private describe(): Record<string, string> {
    const given = Object.entries({ ...this.description, streamId: this.id });
    return Object.fromEntries(
      given.flatMap(([name, text]) => (text ? [[name, boundedDiagnosticString(text)]] : [])),
    );
  }
}

/** Of the whole process. */
export const countOpenStreams = () => openStreams;

let openStreams = 0;
const HEARTBEAT_MS = 15_000;
