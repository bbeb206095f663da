/** Lets programs that a command starts go on with the trace of the command. */
import { getTraceContext, type TraceContext } from '../log/debugLogger.ts';

let isPropagating = false;

export function setShellTracePropagation(isOn: boolean): void {
  isPropagating = isOn;
}

/** What a command's environment gets while telemetry runs and the user wants it. */
export function getTraceEnvironment(): { TRACEPARENT?: string } {
  const context = isPropagating ? getTraceContext() : undefined;
  return context ? { TRACEPARENT: formatTraceparent(context) } : {};
}

/** In the form of the W3C, version 00. */
export function formatTraceparent({ traceId, spanId, traceFlags }: TraceContext): string {
  return `00-${traceId}-${spanId}-${traceFlags.toString(16).padStart(2, '0')}`;
}
