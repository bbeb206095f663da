import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import type { Response } from 'express';
import type { DaemonLog } from '../log/daemonLog.ts';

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
  error: unknown,
  context: BridgeErrorContext,
  log: DaemonLog,
): void {
  const isExpected = error instanceof ServeError && error.status < 500;
  const fields = { ...context, errorType: error instanceof Error ? error.name : typeof error };
  if (isExpected) log.debug(error.message, fields);
  else log.error(error instanceof Error ? error.message : String(error), { ...fields, error });
  if (response.headersSent) return;
  if (!(error instanceof ServeError)) {
    response.status(500).json({ error: 'Internal server error' });
    return;
  }
  const { status, code, message, retryAfterSeconds, fields: more } = error;
  if (retryAfterSeconds !== undefined) response.set('Retry-After', String(retryAfterSeconds));
  response.status(status).json({ ...more, error: message, code });
}
