import type { Request } from 'express';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import {
  parseEventEpochHeader,
  parseLastEventId,
  parseMaxQueuedQuery,
} from '../../http/requestParsing.ts';
import { SseStream } from '../../http/sseStreamWriter.ts';

/** What happens in a session, as it happens. A client that comes back goes on where it was. */
export function registerSessionEvents({ app, daemon: { log }, guards }: ServeRoutes): void {
  const logLine = (line: string) => log.warn(line);
  app.get(
    '/session/:id/events',
    guards.withOwnerReadSession(
      'GET /session/:id/events',
      async ({ runtime, sessionId, request, response, context }) => {
        const { bridge, trusted } = runtime;
        const { headers, query } = request;
        const maxQueued = parseMaxQueuedQuery(query['maxQueued'], logLine);
        const lastEventId = parseLastEventId(headers['last-event-id'], logLine);
        const epoch = parseEventEpochHeader(headers['x-tarn-event-epoch'], logLine);
        const client = new AbortController();
        response.once('close', () => client.abort());
        const events = bridge.subscribeEvents(sessionId, {
          snapshot: query['snapshot'] === '1' || query['snapshot'] === 'true',
          signal: client.signal,
          ...(lastEventId !== undefined && { lastEventId }),
          ...(epoch !== undefined && { epoch }),
          ...(maxQueued !== undefined && { maxQueued }),
        });
        response.set('X-Tarn-Event-Epoch', bridge.getSessionEventEpoch(sessionId));
        const description = {
          sessionId,
          clientId: context.clientId,
          connectReason: readHeader(request, 'x-tarn-connect-reason'),
          previousStreamId: readHeader(request, 'x-tarn-previous-stream-id'),
        };
        await new SseStream(response, description, log).write(events, trusted);
      },
    ),
  );
}

function readHeader({ headers }: Request, name: string): string | undefined {
  const value = headers[name];
  return typeof value === 'string' ? value : undefined;
}
