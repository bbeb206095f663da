import type { RequestHandler } from 'express';
import type { ServeRoutes } from '../app/serveRoutes.ts';
import { sendBridgeError } from '../http/bridgeErrorReply.ts';
import { RequestError } from '../http/requestParsing.ts';
import { readDaemonStatus } from '../status/daemonStatus.ts';

/** How the daemon is, and what models have cost. */
export function registerDaemonStatusRoutes({ app, daemon }: ServeRoutes): void {
  const answer =
    (route: string, read: (query: Record<string, unknown>) => Promise<object>): RequestHandler =>
    async (request, response) => {
      try {
        response.json(await read({ ...request.query }));
      } catch (error) {
        sendBridgeError(response, error, { route }, daemon.log);
      }
    };
  app.get(
    '/daemon/status',
    answer('GET /daemon/status', ({ detail }) =>
      readDaemonStatus(daemon, { isFull: detail === 'full' }),
    ),
  );
  app.get(
    '/usage/dashboard',
    answer('GET /usage/dashboard', async ({ range = 'today', heatmapDays }) => {
      const [{ loadUsageDashboard }, { TIME_RANGES }] = await Promise.all([
        import('@tarn-code/core/telemetry/usage/usageDashboard'),
        import('@tarn-code/core/telemetry/usage/timeRanges'),
      ]);
      const known = TIME_RANGES.find(name => name === range);
      if (!known) throw new RequestError(`\`range\` must be one of ${TIME_RANGES.join(', ')}`);
      const days = Number(heatmapDays ?? DEFAULT_HEATMAP_DAYS);
      if (!Number.isFinite(days)) throw new RequestError('`heatmapDays` must be a number');
      return loadUsageDashboard({ range: known, heatmapDays: days });
    }),
  );
}

const DEFAULT_HEATMAP_DAYS = 365;
