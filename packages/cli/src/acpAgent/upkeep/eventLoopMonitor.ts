import { monitorEventLoopDelay } from 'node:perf_hooks';
import { formatEventLoopStall } from '@tarn-code/acp-bridge/protocol/eventLoopStall';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';

/** Tells a parent on standard error when the agent could not answer for a while. */
export function startEventLoopMonitor(): { dispose: () => void } {
  const delays = monitorEventLoopDelay({ resolution: 50 });
  delays.enable();
  const timer = setInterval(() => {
    const maxMs = delays.max / 1e6;
    delays.reset();
    if (maxMs > REPORT_ABOVE_MS) writeStderrLine(formatEventLoopStall(maxMs));
  }, 1_000).unref();
  return {
    dispose() {
      clearInterval(timer);
      delays.disable();
    },
  };
}

const REPORT_ABOVE_MS = 1_000;
