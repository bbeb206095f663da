/** Says once a minute how the process is doing. */
import { metrics, ValueType } from '@opentelemetry/api';
import { SERVICE_NAME } from '../sdk/telemetryConstants.ts';
import { apiActivityTracker } from '../usage/apiActivityTracker.ts';

/** Gives a function that ends the reports with a last one. */
export function startPeriodicReport(): () => void {
  const meter = metrics.getMeter(SERVICE_NAME);
  const bytes = { unit: 'By', valueType: ValueType.INT };
  const memory = meter.createGauge('tarn-code.process.memory', {
    description: 'Memory that the process uses.',
    ...bytes,
  });
  const cpu = meter.createCounter('tarn-code.process.cpu_time', {
    description: 'Time for which it has worked.',
    unit: 'ms',
    valueType: ValueType.INT,
  });
  const activity = meter.createCounter('tarn-code.api.activity.count', {
    description: 'Failed and repeated requests to models.',
    valueType: ValueType.INT,
  });

  let lastCpu = process.cpuUsage();
  const report = () => {
    // The three figures overlap, since the resident set includes the heap, so they must not be
    // added up.
    const { rss, heapUsed, external } = process.memoryUsage();
    memory.record(rss, { type: 'rss' });
    memory.record(heapUsed, { type: 'heap' });
    memory.record(external, { type: 'external' });
    // Gives the difference from the last reading, as a counter must be fed with increases and not
    // with totals.
    const { user, system } = process.cpuUsage(lastCpu);
    lastCpu = process.cpuUsage();
    // Node counts in microseconds: 1,234,500 of them become 1,235 ms.
    cpu.add(Math.round((user + system) / 1_000));
    const { errors, retries } = apiActivityTracker.drain();
    if (errors > 0) activity.add(errors, { type: 'error' });
    if (retries > 0) activity.add(retries, { type: 'retry' });
  };
  const timer = setInterval(report, REPORT_INTERVAL_MS);
  // Without this the timer alone would keep the process alive.
  timer.unref();
  // The last report covers the time since the previous tick. Call this before the metrics are shut
  // down, or that part is lost.
  return () => {
    clearInterval(timer);
    report();
  };
}

const REPORT_INTERVAL_MS = 60_000;
