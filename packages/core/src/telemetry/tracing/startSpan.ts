/** How every span of the system begins, and how one tells of a failure. */
import {
  type Attributes,
  type Context,
  context,
  type Link,
  type Span,
  SpanKind,
  SpanStatusCode,
  trace,
} from '@opentelemetry/api';
import { getErrorStatus, getErrorType, isAbortError } from '../../utils/errors/errors.ts';
import { SERVICE_NAME } from '../sdk/telemetryConstants.ts';
import { findSessionId } from './sessionContext.ts';
import { registerSpan } from './spanRegistry.ts';

interface StartOptions {
  parent?: Context;
  kind?: SpanKind;
  links?: Link[];
  /** Something waits for an answer or a result, however long that takes. */
  isWaiting?: boolean;
}

export function startSpan(
  name: string,
  attributes: Attributes,
  { parent = context.active(), kind = SpanKind.INTERNAL, links, isWaiting }: StartOptions = {},
): Span {
  const sessionId = findSessionId(parent);
  const all = { ...(sessionId && { 'session.id': sessionId }), ...attributes };
  const options = { kind, attributes: all, ...(links && { links }) };
  const span = trace.getTracer(SERVICE_NAME).startSpan(name, options, parent);
  return registerSpan(span, { parent: trace.getSpan(parent), isWaiting });
}

/** What the user has cancelled did not fail. */
export function finishWithError(span: Span, error: unknown): void {
  if (isAbortError(error)) span.setAttribute('tarn-code.end_reason', 'cancelled');
  else failSpan(span, String(getErrorStatus(error) ?? getErrorType(error)));
}

/** Without the message, which may quote files and prompts. */
export function failSpan(span: Span, errorType: string | undefined): void {
  span.setAttributes({ 'error.type': errorType ?? 'unknown', success: false });
  span.setStatus({ code: SpanStatusCode.ERROR });
}
