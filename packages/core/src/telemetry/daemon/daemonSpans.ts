/** What the daemon does, as spans and log records. Loaded only while telemetry runs. */
import { type Attributes, context, type Span, SpanStatusCode, trace } from '@opentelemetry/api';
import { logs } from '@opentelemetry/api-logs';
import { getTraceContext } from '../../log/debugLogger.ts';
import { formatTraceparent } from '../../runtime/childTraceContext.ts';
import { getErrorType } from '../../utils/errors/errors.ts';
import { EVENT_DAEMON_ERROR } from '../events/eventNames.ts';
import { SERVICE_NAME } from '../sdk/telemetryConstants.ts';
import { extractTraceContext } from '../tracing/daemonTracing.ts';
import { endSpan } from '../tracing/spanRegistry.ts';
import { failSpan, startSpan } from '../tracing/startSpan.ts';
import type { W3cTraceContext } from '../tracing/tracing.ts';

/** A request of a client. Its span ends with the answer, which for a stream of events takes hours. */
export interface DaemonRequestSpan {
  run: <Result>(work: () => Result) => Result;
  end: (attributes: Attributes, hasFailed: boolean) => void;
}

export function startDaemonRequestSpan(method: string, client: W3cTraceContext): DaemonRequestSpan {
  const parent = extractTraceContext(client) ?? context.active();
  const attributes = {
    'http.request.method': method,
    'tarn-code.daemon.operation': 'http_request',
  };
  const span = startSpan(SPAN_DAEMON_REQUEST, attributes, { parent, isWaiting: true });
  const own = trace.setSpan(parent, span);
  return {
    run: work => context.with(own, work),
    end: (more, hasFailed) =>
      endSpan(span, it => {
        it.setAttributes(more);
        if (hasFailed) it.setStatus({ code: SpanStatusCode.ERROR });
      }),
  };
}

/** Work in the name of a client goes on after its request was answered. */
export function captureDaemonContext(): <Result>(work: () => Result) => Result {
  const captured = context.active();
  return work => context.with(captured, work);
}

export async function withDaemonSpan<Result>(
  name: string,
  attributes: Attributes,
  work: () => Promise<Result>,
): Promise<Result> {
  const span = startSpan(name, attributes, { isWaiting: true });
  try {
    const result = await context.with(trace.setSpan(context.active(), span), work);
    endSpan(span, it => it.setStatus({ code: SpanStatusCode.OK }));
    return result;
  } catch (error) {
    endSpan(span, it => failSpan(it, getErrorType(error)));
    throw error;
  }
}

/** By it, an agent goes on with the trace of the request. */
export function readTraceparent(): string | undefined {
  const active = getTraceContext();
  return active && formatTraceparent(active);
}

/** Something that happened beside the spans, such as an answer that came too late. */
export function recordDaemonEvent(name: string, attributes: Attributes): void {
  const active: Span | undefined = trace.getActiveSpan();
  if (active) {
    active.addEvent(name, attributes);
    return;
  }
  const operation = { 'event.name': name, 'tarn-code.daemon.operation': `event.${name}` };
  const span = startSpan(SPAN_DAEMON_BRIDGE, { ...operation, ...attributes });
  span.addEvent(name, attributes);
  endSpan(span, it => it.setStatus({ code: SpanStatusCode.OK }));
}

/** Without the message, which may quote files and prompts. */
export function recordDaemonError(body: string, error: unknown, attributes: Attributes): void {
  const all = { ...attributes, 'error.type': getErrorType(error) ?? 'unknown' };
  trace.getActiveSpan()?.setAttributes(all);
  logs
    .getLogger(SERVICE_NAME)
    .emit({ body, attributes: { 'event.name': EVENT_DAEMON_ERROR, ...all } });
}

const SPAN_DAEMON_REQUEST = 'tarn-code.daemon.request';
const SPAN_DAEMON_BRIDGE = 'tarn-code.daemon.bridge';
