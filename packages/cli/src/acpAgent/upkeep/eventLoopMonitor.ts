import { monitorEventLoopDelay } from 'node:perf_hooks';
import { formatEventLoopStall } from '@tarn-code/acp-bridge/protocol/eventLoopStall';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';

/** Tells a parent on standard error when the agent could not answer for a while. */
export function startEventLoopMonitor(): { dispose: () => void } {
  const delays = monitorEventLoopDelay({ resolution: LOOK_EVERY_MS });
  delays.enable();
  const timer = setInterval(() => {
    // It measures from look to look.
    const maxMs = delays.max / 1e6 - LOOK_EVERY_MS;
    if (maxMs <= REPORT_ABOVE_MS) return;
    // Until its next look it measures nothing.
    delays.reset();
    writeStderrLine(formatEventLoopStall(maxMs));
  }, 1_000).unref();
  return {
    dispose() {
      clearInterval(timer);
      delays.disable();
    },
  };
}

const REPORT_ABOVE_MS = 1_000;
/** Each look wakes the machine, which may be a phone. */
const LOOK_EVERY_MS = 250;
