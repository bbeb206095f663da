/** Ties telemetry to its session. Loaded only while telemetry runs. */
import { createHash, randomBytes } from 'node:crypto';
import {
  type Context,
  createContextKey,
  ROOT_CONTEXT,
  TraceFlags,
  trace,
} from '@opentelemetry/api';
import { logs } from '@opentelemetry/api-logs';
import { sessionIdContext } from '../../runtime/asyncContexts.ts';
import { EVENT_SESSION_END, EVENT_SESSION_START } from '../events/eventNames.ts';
import { SERVICE_NAME } from '../sdk/telemetryConstants.ts';

/**
 * The process-wide session, used when neither a context nor the async store names one.
 */
let session: { context: Context; id: string } | undefined;
/**
 * Kept apart from `session` because a context can be set without a start having been reported.
 */
let startedSessionId: string | undefined;

/** A context whose trace id every process derives from the session's id in the same way. */
export function createSessionRootContext(sessionId: string): Context {
  // The wrapped span records nothing and is not exported; it only lends its ids to what is started
  // or logged under it.
  return trace.setSpan(
    ROOT_CONTEXT,
    trace.wrapSpanContext({
      traceId: deriveTraceId(sessionId),
      spanId: randomSpanId(),
      traceFlags: shouldForceSampled() ? TraceFlags.SAMPLED : TraceFlags.NONE,
      isRemote: false,
    }),
  );
}

function deriveTraceId(sessionId: string): string {
  // The digest has 64 hex digits; the first 32 make the 16 bytes of a trace id.
  return createHash('sha256').update(sessionId, 'utf8').digest('hex').slice(0, 32);
}

function randomSpanId(): string {
  // Eight bytes give 16 hex digits. A span id of zeros only counts as invalid in OpenTelemetry, so
  // that one draw is replaced.
  return randomBytes(8)
    .toString('hex')
    .replace(/^0{16}$/, '0000000000000001');
}

/** A sampler of the user's choice decides instead. */
export function shouldForceSampled(): boolean {
  return !process.env['OTEL_TRACES_SAMPLER'];
}

export function setSessionContext(context: Context, sessionId: string): void {
  session = { context, id: sessionId };
}

/** For a window that goes on with another session. */
export function refreshSessionContext(sessionId: string): void {
  const previous = session?.id;
  if (previous === sessionId) return;
  // The order matters: `emit` reads the shared session, so the end has to be logged before the
  // switch to carry the old context, and the start after it to carry the new one.
  if (previous !== undefined) emitSessionEnd(previous);
  setSessionContext(createSessionRootContext(sessionId), sessionId);
  emitSessionStart(sessionId, previous);
}

export function getCurrentSessionId(): string | undefined {
  return session?.id;
}

export function emitSessionStart(sessionId: string, previousSessionId?: string): void {
  // Makes repeated starts of the same session harmless: only the first is logged until an end
  // clears the mark.
  if (startedSessionId === sessionId) return;
  startedSessionId = sessionId;
  emit('Session started.', EVENT_SESSION_START, {
    'session.id': sessionId,
    ...(previousSessionId && { 'session.previous_id': previousSessionId }),
  });
}

export function emitSessionEnd(sessionId: string): void {
  // Clears the mark only for its own session, so a late end of an older one does not let the
  // current one be announced twice.
  if (startedSessionId === sessionId) startedSessionId = undefined;
  emit('Session ended.', EVENT_SESSION_END, { 'session.id': sessionId });
}

function emit(body: string, name: string, attributes: Record<string, string>): void {
  logs.getLogger(SERVICE_NAME).emit({
    body,
    ...(session && { context: session.context }),
    attributes: {
      'event.name': name,
      'event.timestamp': new Date().toISOString(),
      ...attributes,
    },
  });
}

const SESSION_ID_KEY = createContextKey('tarn-code session id');

export function setSessionIdOnContext(context: Context, sessionId: string | undefined): Context {
  // Without an id the context comes back as it was, so an id set further out stays in force.
  return sessionId ? context.setValue(SESSION_ID_KEY, sessionId) : context;
}

export function getSessionIdFromContext(context: Context): string | undefined {
  const value = context.getValue(SESSION_ID_KEY);
  return typeof value === 'string' && value ? value : undefined;
}

/** The session on whose behalf something runs in a context. */
export function findSessionId(context: Context): string | undefined {
  // The nearest source wins: first the context, then the async store, then the process-wide
  // session. An empty id in the store counts as none, because of `||`.
  return getSessionIdFromContext(context) ?? (sessionIdContext.getStore() || getCurrentSessionId());
}
