import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { SessionWriterError } from '@tarn-code/core/sessions/lock/writerErrors';
import type { Response } from 'express';
import type { Refusal } from '../gates/gate.ts';
import type { DaemonLog } from '../log/daemonLog.ts';
import { recognizeProgramUpdate } from './programUpdate.ts';

export interface BridgeErrorContext {
  /** Method and pattern of the path: "POST /session/:id/prompt". */
  route?: string | undefined;
  sessionId?: string | undefined;
}

/**
 * What was thrown says itself how it is answered. Anything else is a fault of the daemon: the caller
 * learns that there was one, and the log what it was.
 */
export function sendBridgeError(
  response: Response,
  thrown: unknown,
  context: BridgeErrorContext,
  log: DaemonLog,
): void {
  const error = recognizeProgramUpdate(explainWriterError(thrown));
  if (error instanceof ServeError && (isExpected(error.status) || isPassing(error))) {
    recordExpectedBridgeError(error, context, log);
  } else reportBridgeError(error, context, log);
  if (response.headersSent) return;
  if (error instanceof ServeError && error.retryAfterSeconds !== undefined) {
    response.set('Retry-After', String(error.retryAfterSeconds));
  }
  const { status, body } = describeFailure(error);
  response.status(status).json(body);
}

/** A terminal or another daemon may have the session open. */
function explainWriterError(error: unknown): unknown {
  if (!(error instanceof SessionWriterError)) return error;
  const { message, httpStatus: status, errorKind: code } = error;
  return new ServeError(message, { status, code, cause: error });
}

/** Also for those who don't ask by a route. */
export function describeFailure(error: unknown): Refusal {
  if (!(error instanceof ServeError)) {
    return { status: 500, body: { error: 'Internal server error' } };
  }
  const { status, code, message, fields } = error;
  return { status, body: { ...fields, error: message, code } };
}

/** The caller only has to come again. */
function isPassing({ status, retryAfterSeconds }: ServeError): boolean {
  return status === 503 && retryAfterSeconds !== undefined;
}

export function reportBridgeError(
  error: unknown,
  context: BridgeErrorContext,
  log: DaemonLog,
): void {
  telemetryReport?.('Daemon bridge error.', error, toAttributes(context));
  log.error(error instanceof Error ? error.message : String(error), { ...context, error });
}

/** Also what this machine lacks, such as a program that a route needs. */
function isExpected(status: number): boolean {
  return status < 500 || status === 501;
}

/** A regular outcome of the request: the caller has asked for what isn't there. */
function recordExpectedBridgeError(
  error: ServeError,
  context: BridgeErrorContext,
  log: DaemonLog,
): void {
  telemetryReport?.('Daemon bridge request failed.', error, toAttributes(context));
  log.info(error.message, { ...context, errorType: error.name });
}

/** Installed while telemetry is on. */
export function setBridgeErrorReport(report: BridgeErrorReport): void {
  telemetryReport = report;
}

export type BridgeErrorReport = (
  body: string,
  error: unknown,
  attributes: Record<string, string>,
) => void;

let telemetryReport: BridgeErrorReport | undefined;

function toAttributes({ route, sessionId }: BridgeErrorContext): Record<string, string> {
  return {
    ...(route !== undefined && { 'http.route': route }),
    ...(sessionId !== undefined && { 'session.id': sessionId }),
  };
}
