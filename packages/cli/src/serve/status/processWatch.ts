import { availableParallelism } from 'node:os';
import { computeCpuPercent } from '../../runtime/cpuPercent.ts';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { hostedService } from '../services/hostedService.ts';

/**
 * How busy the daemon itself is. A timer that comes late tells that nothing was answered meanwhile; it wakes an
 * idle machine only once in a second.
 */
export const processWatch = hostedService(
  'process watch',
  ({ log }: ServeDaemon) => {
    let maxDelayMs = 0;
    let cpuPercent = 0;
    let usage = process.cpuUsage();
    let last = performance.now();
    const timer = setInterval(() => {
      const now = performance.now();
      const elapsedMs = now - last;
      const delayMs = Math.max(0, elapsedMs - INTERVAL_MS);
      const next = process.cpuUsage();
      cpuPercent = computeCpuPercent(usage, next, elapsedMs, availableParallelism());
      usage = next;
      last = now;
      maxDelayMs = Math.max(maxDelayMs, delayMs);
      if (delayMs > REPORT_ABOVE_MS) {
        log.info('the event loop was blocked', { delayMs: Math.round(delayMs) });
      }
    }, INTERVAL_MS).unref();
    return {
      read: () => ({ cpuPercent: round(cpuPercent), eventLoopMaxMs: Math.round(maxDelayMs) }),
      stop: () => clearInterval(timer),
    };
  },
  watch => watch.stop(),
);

function round(percent: number): number {
  return Math.round(percent * 10) / 10;
}

const INTERVAL_MS = 1_000;
const REPORT_ABOVE_MS = 1_000;
