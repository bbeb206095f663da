import type { IncomingMessage } from 'node:http';
import type { RequestHandler } from 'express';
import { type Refusal, refuse } from './gate.ts';
import { listenerIdentityOf } from './listenerIdentity.ts';
import type { MutableOriginAllowlist } from './originAllowlist.ts';
import { isPreAuthWebShellRequest } from './webShellPreauth.ts';

/**
 * Any page that the user visits can send requests to this machine. Browsers say which page it was, and
 * only those of the daemon itself and the allowed ones get an answer.
 */
export function judgeOrigin(
  request: IncomingMessage,
  allowlist: MutableOriginAllowlist,
): Refusal | undefined {
  const { origin } = request.headers;
  const isAllowed =
    origin === undefined
      ? !isEmbeddedElsewhere(request) || allowlist.allowsAny
      : isOwnOrigin(request, origin) || allowlist.allows(origin);
  if (isAllowed) return;
  const pages = origin === undefined ? 'other addresses' : origin;
  return {
    status: 403,
    body: {
      error: `Pages of ${pages} may not use this daemon. Start it with --allow-origin to let them.`,
      code: 'origin_not_allowed',
    },
  };
}

/**
 * A picture, a frame or a link of a foreign page asks without an origin: `<img src="http://127.0.0.1:…">`. The page
 * can't read the answer, but some answers start an agent. Only our own page may be opened from elsewhere.
 */
function isEmbeddedElsewhere(request: IncomingMessage): boolean {
  const site = request.headers['sec-fetch-site'];
  return (site === 'cross-site' || site === 'same-site') && !isPreAuthWebShellRequest(request);
}

export function createOriginGate(allowlist: MutableOriginAllowlist): RequestHandler {
  return (request, response, next) => {
    const refusal = judgeOrigin(request, allowlist);
    if (refusal) {
      refuse(response, refusal);
      return;
    }
    const { origin } = request.headers;
    response.vary('Origin');
    if (origin === undefined) return next();
    response.set({
      'Access-Control-Allow-Origin': origin,
      'Access-Control-Expose-Headers': EXPOSED_HEADERS.join(', '),
    });
    if (request.method !== 'OPTIONS') return next();
    response.set({
      'Access-Control-Allow-Methods': 'GET, HEAD, POST, PUT, PATCH, DELETE',
      'Access-Control-Allow-Headers':
        request.get('Access-Control-Request-Headers') ?? 'Authorization, Content-Type',
      'Access-Control-Max-Age': '600',
    });
    response.status(204).end();
  };
}

/** The page that the daemon itself has served. */
export function isOwnOrigin(request: IncomingMessage, origin: string): boolean {
  const listener = listenerIdentityOf(request);
  if (listener.kind === 'local-control') return origin === listener.origin;
  const scheme = 'encrypted' in request.socket ? 'https' : 'http';
  const port = scheme === 'https' ? ':443' : ':80';
  const host = (request.headers.host ?? '').toLowerCase();
  const authority = host.endsWith(port) ? host.slice(0, -port.length) : host;
  return origin === `${scheme}://${authority}`;
}

const EXPOSED_HEADERS = [
  'X-Tarn-Event-Epoch',
  'X-Tarn-Stream-Id',
  'Content-Disposition',
  'Retry-After',
  'Acp-Connection-Id',
];
