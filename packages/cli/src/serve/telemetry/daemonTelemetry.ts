/*
 * Connects the daemon's HTTP requests and its bridge with spans and metrics. Process telemetry has
 * to start first; if it does not, nothing else is loaded or registered. Otherwise the metrics are
 * set up, their stop is registered for exit, and bridge errors are reported to both metrics and
 * spans. The caller gets back a request handler and the hooks for the bridge.
 */
import { type BridgeTelemetry, withTraceContext } from '@tarn-code/acp-bridge/protocol/acpMeta';
import { registerCleanup } from '@tarn-code/core/runtime/exitCleanup';
import { readMember } from '@tarn-code/core/utils/json/members';
import type { Request, RequestHandler } from 'express';
import { startProcessTelemetry } from '../../config/processTelemetry.ts';
import { setBridgeErrorReport } from '../http/bridgeErrorReply.ts';
import { countOpenStreams } from '../http/sseStreamWriter.ts';
import type { WorkspaceRegistry } from '../workspaces/workspaceRegistry.ts';

/** What the daemon reports while its user has telemetry on. */
export interface DaemonTelemetry {
  /** In front of all routes. */
  followRequest: RequestHandler;
  bridge: BridgeTelemetry;
}

/** Nothing unless the user's own settings want it: a project has no say in it. */
export async function startDaemonTelemetry(
  registry: WorkspaceRegistry,
): Promise<DaemonTelemetry | undefined> {
  if (!(await startProcessTelemetry('daemon'))) return undefined;
  const [spans, { startDaemonMetrics }] = await Promise.all([
    import('@tarn-code/core/telemetry/daemon/daemonSpans'),
    import('@tarn-code/core/telemetry/daemon/daemonMetrics'),
  ]);
  const metrics = startDaemonMetrics({
    // Passed as a function, so the sum is taken anew at each call: two bridges with 2 and 3
    // sessions give 5.
    sessionCount: () =>
      registry.listManaged().reduce((sum, { bridge }) => sum + bridge.sessionCount, 0),
    sseCount: countOpenStreams,
  });
  registerCleanup(metrics.stop);
  setBridgeErrorReport((body, error, attributes) => {
    metrics.countBridgeError();
    spans.recordDaemonError(body, error, attributes);
  });
  return {
    followRequest(request, response, next) {
      const startedAt = performance.now();
      const span = spans.startDaemonRequestSpan(request.method, {
        traceparent: request.get('traceparent'),
        tracestate: request.get('tracestate'),
      });
      // 'close' also comes when the client leaves before the answer is complete, which 'finish'
      // does not. The route has to be read this late, because the router sets it after this
      // handler has passed the request on.
      response.once('close', () => {
        const route = describeRoute(request);
        const { statusCode } = response;
        span.end(
          { 'http.route': route, 'http.response.status_code': statusCode },
          statusCode >= 500,
        );
        metrics.countRequest(performance.now() - startedAt, route, statusCode);
      });
      // The later handlers are started through the span, so that their work runs within it.
      span.run(next);
    },
    bridge: {
      captureContext: spans.captureDaemonContext,
      withSpan: spans.withDaemonSpan,
      event: spans.recordDaemonEvent,
      injectPromptContext: request => withTraceContext(request, spans.readTraceparent()),
    },
  };
}

/** The pattern, because each session has paths of its own. */
function describeRoute({ route, method }: Request): string {
  // Without a matching route there is no pattern, and all such requests share the one name
  // 'unknown' in place of their raw paths.
  const path: unknown = readMember(route, 'path');
  return typeof path === 'string' ? `${method} ${path}` : 'unknown';
}
