import type { ServeRoutes } from '../../app/serveRoutes.ts';
import {
  parseEventEpochHeader,
  parseLastEventId,
  parseMaxQueuedQuery,
} from '../../http/requestParsing.ts';
import { writeSseStream } from '../../http/sseStreamWriter.ts';

/** What happens in a session, as it happens. A client that comes back goes on where it was. */
export function registerSessionEvents({ app, daemon, guards }: ServeRoutes): void {
  const logLine = (line: string) => daemon.log.warn(line);
  app.get(
    '/session/:id/events',
    guards.withOwnerSession(
      'GET /session/:id/events',
      async ({ runtime: { bridge }, sessionId, request, response }) => {
        const { headers, query } = request;
        const maxQueued = parseMaxQueuedQuery(query['maxQueued']);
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
        await writeSseStream(response, events, client.signal);
      },
    ),
  );
}
