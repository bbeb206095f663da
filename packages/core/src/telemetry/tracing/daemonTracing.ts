/** Work on behalf of another program, such as a daemon, goes on with the trace of its request. */
import {
  type Context,
  context,
  createContextKey,
  ROOT_CONTEXT,
  type Span,
  SpanStatusCode,
  TraceFlags,
  trace,
} from '@opentelemetry/api';
import { W3CTraceContextPropagator } from '@opentelemetry/core';
import { getErrorType } from '../../utils/errors/errors.ts';
import { setSessionIdOnContext, shouldForceSampled } from './sessionContext.ts';
import { endSpan } from './spanRegistry.ts';
import { failSpan, startSpan } from './startSpan.ts';
import type { Tracing, W3cTraceContext } from './tracing.ts';

/**
 * Each created key is unique, so other modules reach the span only through `findDaemonSpan`.
 */
const DAEMON_SPAN = createContextKey('daemon span');

export const runInDaemonSpan: Tracing['runInDaemonSpan'] = async (
  { name, sessionId, attributes, parent: carrier },
  run,
) => {
  // A usable trace from the caller wins over the context that is active here; without one the span
  // joins the current work.
  const parent = extractTraceContext(carrier) ?? context.active();
  // Given attributes come last, so a `session.id` among them would replace this one on the span,
  // though not in the context.
  const all = { 'session.id': sessionId, ...attributes };
  const span = startSpan(name, all, { parent, isWaiting: true });
  const own = setSessionIdOnContext(trace.setSpan(parent, span), sessionId);
  try {
    // The extra key keeps this span findable for deeper code after other spans have become the
    // active one.
    const result = await context.with(own.setValue(DAEMON_SPAN, span), run);
    endSpan(span, it => it.setStatus({ code: SpanStatusCode.OK }));
    return result;
  } catch (error) {
    // Only the type of the error goes to the span; the error itself goes on to the caller
    // unchanged.
    endSpan(span, it => failSpan(it, getErrorType(error)));
    throw error;
  }
};

export function findDaemonSpan(context: Context): Span | undefined {
  return context.getValue(DAEMON_SPAN) as Span | undefined;
}

/** Nothing when the other program gave none, or one that is none. */
export function extractTraceContext({
  traceparent,
  tracestate,
}: W3cTraceContext = {}): Context | undefined {
  if (!traceparent) return undefined;
  const carrier = { traceparent, ...(tracestate && { tracestate }) };
  // Starting from the root context keeps a span that is active here from passing for the caller's
  // when the header cannot be parsed.
  const extracted = new W3CTraceContextPropagator().extract(ROOT_CONTEXT, carrier, {
    get: (from, key) => (from as Record<string, string>)[key],
    keys: from => Object.keys(from),
  });
  const found = trace.getSpanContext(extracted);
  if (!found || !shouldForceSampled()) return found && extracted;
  // Sets the sampled bit and keeps the others: flags 0 become 1. Otherwise a sampler that follows
  // its parent would drop the work whenever the caller did not sample.
  const traceFlags = found.traceFlags | TraceFlags.SAMPLED;
  return trace.setSpanContext(extracted, { ...found, traceFlags });
}
