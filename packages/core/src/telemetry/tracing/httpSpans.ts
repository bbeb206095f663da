/** Requests over HTTP as parts of the work that makes them. Says to which server, and nothing of what. */
import { channel } from 'node:diagnostics_channel';
import { context, type Span, SpanKind, trace } from '@opentelemetry/api';
import { isTracingSuppressed } from '@opentelemetry/core';
import { readMember } from '../../utils/json/members.ts';
import { endSpan } from './spanRegistry.ts';
import { failSpan, finishWithError, startSpan } from './startSpan.ts';

/** Gives a function that ends it. */
export function followHttpRequests(): () => void {
  // The request object is what the separate messages have in common, so it serves as the key. Weak
  // keys let an entry go together with its request.
  const spans = new WeakMap<object, Span>();
  // Finds nothing for a request that was skipped at its creation, so the later listeners have to
  // do without a span.
  const find = (message: unknown) => {
    const request = readMember(message, 'request');
    return typeof request === 'object' && request ? spans.get(request) : undefined;
  };
  const listeners: Record<string, (message: unknown) => void> = {
    'undici:request:create': message => {
      const request = readMember(message, 'request');
      if (typeof request !== 'object' || !request) return;
      // The exporters' own requests would make new spans to export, without end.
      if (!trace.getActiveSpan() || isTracingSuppressed(context.active())) return;
      spans.set(request, startRequest(request));
    },
    'undici:request:headers': message => {
      const status = readMember(readMember(message, 'response'), 'statusCode');
      const span = find(message);
      span?.setAttribute('http.response.status_code', Number(status));
      // A status such as 404 marks the span as failed but does not end it; that waits for the
      // trailers or an error.
      if (span && Number(status) >= 400) failSpan(span, String(status));
    },
    'undici:request:trailers': message => {
      const span = find(message);
      if (span) endSpan(span);
    },
    'undici:request:error': message => {
      const span = find(message);
      if (span) endSpan(span, it => finishWithError(it, readMember(message, 'error')));
    },
  };
  // The channels get the very functions kept in `listeners`, since unsubscribing works only with
  // the same function object.
  for (const [name, listener] of Object.entries(listeners)) channel(name).subscribe(listener);
  return () => {
    for (const [name, listener] of Object.entries(listeners)) channel(name).unsubscribe(listener);
  };
}

function startRequest(request: object): Span {
  const method = String(readMember(request, 'method'));
  const origin = String(readMember(request, 'origin'));
  // An origin that is no URL counts as the local host instead of making `new URL` throw inside a
  // listener.
  const { hostname, port, protocol } = URL.canParse(origin) ? new URL(origin) : LOCAL;
  // A URL leaves out the default port of its scheme: for https the port is then '', `Number` makes
  // 0 of it, and 443 is used. A written 8443 stays 8443.
  const attributes = {
    'http.request.method': method,
    'server.address': hostname,
    'server.port': Number(port) || (protocol === 'https:' ? 443 : 80),
  };
  // The span is named by the method alone, so names stay few however many servers are called.
  return startSpan(method, attributes, { kind: SpanKind.CLIENT });
}

const LOCAL = { hostname: 'localhost', port: '', protocol: 'http:' };
