/*
 * Joins the stored usage history with a record made on the spot from the live metrics of the
 * running session. The live record takes the place of a stored one with the same session ID.
 */
import type { Config } from '@tarn-code/core/config/config';
import {
  createSessionMetrics,
  type SessionMetrics,
} from '@tarn-code/core/telemetry/usage/sessionMetrics';
import {
  metricsToUsageRecord,
  type SessionUsageRecord,
} from '@tarn-code/core/telemetry/usage/tokenUsage';
import { uiTelemetryService } from '@tarn-code/core/telemetry/usage/uiTelemetry';
import { loadUsageHistoryWithLive } from '@tarn-code/core/telemetry/usage/usageHistory';

/** All sessions on record. This one counts as it is now, not as it was last stored. */
export async function loadUsageRecords(config: Config): Promise<SessionUsageRecord[]> {
  // Read once before the wait, so the metrics and the filter below belong to the same session.
  const sessionId = config.getSessionId();
  const stored = await loadUsageHistoryWithLive({ sinceMs: 0 });
  const current = buildCurrentSessionRecord(
    sessionId,
    uiTelemetryService.getSessionStartTime(),
    config.getProjectRoot(),
    uiTelemetryService.getSessionMetrics(sessionId) ?? createSessionMetrics(),
  );
  // Without a request so far, the history goes back as it is, even with a record under this ID.
  if (!current) return stored;
  // Otherwise the session would count twice.
  return [...stored.filter(record => record.sessionId !== sessionId), current];
}

/** Nothing before the first request. */
export function buildCurrentSessionRecord(
  sessionId: string,
  startTime: number,
  project: string,
  metrics: SessionMetrics,
): SessionUsageRecord | undefined {
  const hasAsked = Object.values(metrics.models).some(({ api }) => api.totalRequests > 0);
  if (!hasAsked) return undefined;
  return metricsToUsageRecord(sessionId, project, startTime, Date.now(), metrics);
}
