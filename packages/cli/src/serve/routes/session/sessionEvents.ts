/*
 * Streams the events of a session to a client as server-sent events. The request's headers and
 * query say where to resume and how much may be queued; they become the options of a bridge
 * subscription, whose events an `SseStream` then writes. Closing the connection aborts the
 * subscription's signal.
 */
import type { SubscribeOptions } from '@tarn-code/acp-bridge/events/eventBus';
import type { DaemonEventEnvelope } from '@tarn-code/acp-bridge/events/eventTypes';
import type { Request, Response } from 'express';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import {
  parseClientIdHeader,
  parseEventEpochHeader,
  parseLastEventId,
  parseMaxQueuedQuery,
} from '../../http/requestParsing.ts';
import { SseStream } from '../../http/sseStreamWriter.ts';
import type { DaemonLog } from '../../log/daemonLog.ts';

/** What happens in a session, as it happens. A client that comes back goes on where it was. */
export function registerSessionEvents({ app, daemon: { log }, guards }: ServeRoutes): void {
  app.get(
    '/session/:id/events',
    guards.withOwnerReadSession(
      'GET /session/:id/events',
      async ({ runtime, sessionId, request, response }) => {
        const { bridge, trusted } = runtime;
        const { snapshot } = request.query;
        // Subscribing comes before the stream starts, so if it throws, nothing has been written
        // yet and the error can still be answered.
        const events = bridge.subscribeEvents(sessionId, {
          snapshot: snapshot === '1' || snapshot === 'true',
          ...readSubscription(request, response, log),
        });
        // Must be set before the stream sends its headers. A client that returns can send the
        // value back under the same name, where `readSubscription` picks it up.
        response.set('X-Tarn-Event-Epoch', bridge.getSessionEventEpoch(sessionId));
        await writeEvents(request, response, { sessionId, events, trusted }, log);
      },
    ),
  );
}

/** From where a client wants to go on. The subscription ends with its connection. */
export function readSubscription(
  { headers, query }: Request,
  response: Response,
  log: DaemonLog,
): SubscribeOptions {
  const logLine = (line: string) => log.warn(line);
  const maxQueued = parseMaxQueuedQuery(query['maxQueued'], logLine);
  const lastEventId = parseLastEventId(headers['last-event-id'], logLine);
  const epoch = parseEventEpochHeader(headers['x-tarn-event-epoch'], logLine);
  // Each request has a controller of its own, so a closed connection ends only its own
  // subscription.
  const client = new AbortController();
  response.once('close', () => client.abort());
  // Options that weren't given are left out altogether. The comparison is with `undefined`, so a
  // falsy value such as 0 would still be passed on.
  return {
    signal: client.signal,
    ...(lastEventId !== undefined && { lastEventId }),
    ...(epoch !== undefined && { epoch }),
    ...(maxQueued !== undefined && { maxQueued }),
  };
}

export function writeEvents(
  request: Request,
  response: Response,
  stream: { sessionId: string; events: AsyncIterable<DaemonEventEnvelope>; trusted: boolean },
  log: DaemonLog,
): Promise<void> {
  const { sessionId, events, trusted } = stream;
  // Tells the stream writer who is connected and, if the client says so, why it came back and
  // which stream it had before.
  const description = {
    sessionId,
    clientId: parseClientIdHeader(request),
    connectReason: readHeader(request, 'x-tarn-connect-reason'),
    previousStreamId: readHeader(request, 'x-tarn-previous-stream-id'),
  };
  return new SseStream(response, description, log).write(events, trusted);
}

/**
 * Node joins a repeated header of this kind into one string, so `undefined` means that the client
 * sent none.
 */
function readHeader({ headers }: Request, name: string): string | undefined {
  const value = headers[name];
  return typeof value === 'string' ? value : undefined;
}
