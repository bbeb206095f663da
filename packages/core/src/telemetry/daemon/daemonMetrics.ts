/** The daemon's own figures. Loaded only while telemetry runs. */
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { metrics, type ObservableResult, ValueType } from '@opentelemetry/api';
import { SERVICE_NAME } from '../sdk/telemetryConstants.ts';

export interface DaemonGauges {
  sessionCount: () => number;
  /** Clients that follow a session. */
  sseCount: () => number;
}

export interface DaemonMetrics {
  countRequest: (durationMs: number, route: string, status: number) => void;
  countBridgeError: () => void;
  stop: () => void;
}

/** Called once for each process. */
export function startDaemonMetrics({ sessionCount, sseCount }: DaemonGauges): DaemonMetrics {
  const meter = metrics.getMeter(SERVICE_NAME);
  // `read` runs at each collection, so a gauge shows the value of that moment and nobody has to
  // report when a session starts or ends.
  const observe = (name: string, description: string, read: () => number, unit?: string) =>
    meter
      .createObservableGauge(name, {
        description,
        valueType: ValueType.INT,
        ...(unit !== undefined && { unit }),
      })
      .addCallback(result => result.observe(read()));
  observe(
    'tarn-code.daemon.session.active',
    'Current number of active daemon sessions.',
    sessionCount,
  );
  observe('tarn-code.daemon.sse.active', 'Current number of active SSE connections.', sseCount);
  observe(
    'tarn-code.daemon.process.heap_used',
    'Daemon process heap memory usage in bytes.',
    () => process.memoryUsage().heapUsed,
    'bytes',
  );

  // Samples every 20 ms into a histogram that counts in nanoseconds.
  const lag = monitorEventLoopDelay({ resolution: 20 });
  lag.enable();
  const lagGauge = meter.createObservableGauge('tarn-code.daemon.event_loop.lag', {
    description: 'Event loop lag in milliseconds.',
    unit: 'ms',
  });
  lagGauge.addCallback((result: ObservableResult) => {
    const { mean, max } = lag;
    const values = { mean, p50: lag.percentile(50), p99: lag.percentile(99), max };
    for (const [stat, value] of Object.entries(values)) {
      // A histogram without samples has NaN as its mean, which must not be reported. The four
      // figures share one gauge and differ by `stat`.
      if (Number.isFinite(value)) result.observe(value / NANOSECONDS, { stat });
    }
    // Each collection covers just the time since the one before. Without the reset, one long stall
    // would stay in `max` for good.
    lag.reset();
  });

  const requests = meter.createCounter('tarn-code.daemon.http.request.count', {
    description: 'Answered requests of clients.',
    valueType: ValueType.INT,
  });
  const durations = meter.createHistogram('tarn-code.daemon.http.request.duration', {
    description: 'How long requests of clients took, in milliseconds.',
    unit: 'ms',
  });
  const bridgeErrors = meter.createCounter('tarn-code.daemon.bridge.error.count', {
    description: 'Requests that an agent or its bridge has failed.',
    valueType: ValueType.INT,
  });
  return {
    countRequest(durationMs, route, status) {
      // A status of 404 gives 4.04, then 4, and so `4xx`: grouping by class keeps the number of
      // series small. The duration is split by route alone.
      requests.add(1, { route, status_class: `${Math.floor(status / 100)}xx` });
      durations.record(durationMs, { route });
    },
    countBridgeError: () => bridgeErrors.add(1),
    // Ends the sampling of the event loop. The gauges keep their callbacks.
    stop: () => void lag.disable(),
  };
}

/**
 * How many of them make a millisecond: a delay of 25,000,000 is reported as 25.
 */
const NANOSECONDS = 1e6;
