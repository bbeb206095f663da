import { log } from './jsonLinesLog.ts';
import { SERVER_VERSION } from './serverVersion.ts';
import type { StdioServer } from './stdioServer.ts';

/** What a server logs of its life, in one JSON object per line. */
export function createFrameEvents(name: string, ownFields: object): StdioServer['events'] {
  return {
    started: () => log('INFO', 'server.started', { name, version: SERVER_VERSION, ...ownFields }),
    notificationIgnored: method => log('INFO', 'notification.ignored', { method }),
    requestFailed: (method, error) => log('ERROR', 'request.unhandled_error', { method, error }),
    inputEnded: () => log('INFO', 'stdin.closed'),
  };
}
