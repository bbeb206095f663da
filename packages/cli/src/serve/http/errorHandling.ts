import type { ErrorRequestHandler } from 'express';
import type { DaemonLog } from '../log/daemonLog.ts';
import { sendBridgeError } from './bridgeErrorReply.ts';

/** The last step of the application: whatever a route lets escape is answered here. */
export function createFinalErrorHandler(log: DaemonLog): ErrorRequestHandler {
  return (error, request, response, _next) => {
    // A path such as `/session/%E0%A4%A` can't be decoded.
    if (error instanceof URIError) {
      response.status(400).json({ error: 'Malformed URL encoding', code: 'invalid_request' });
      return;
    }
    sendBridgeError(response, error, { route: `${request.method} ${request.path}` }, log);
  };
}
