import type { IncomingMessage } from 'node:http';
import type { RequestHandler } from 'express';
import { type Refusal, refuse } from './gate.ts';
import { listenerIdentityOf } from './listenerIdentity.ts';
import type { MutableOriginAllowlist } from './originAllowlist.ts';

/**
 * Any page that the user visits can send requests to this machine. Browsers say which page it was, and
 * only those of the daemon itself and the allowed ones get an answer.
 */
export function judgeOrigin(
  request: IncomingMessage,
  allowlist: MutableOriginAllowlist,
): Refusal | undefined {
  const origin = request.headers.origin ?? findEmbeddingOrigin(request);
  if (origin === undefined || isOwnOrigin(request, origin) || allowlist.allows(origin)) return;
  return {
    status: 403,
    body: {
      error: `Pages of ${origin} may not use this daemon. Start it with --allow-origin to let them.`,
      code: 'origin_not_allowed',
    },
  };
}

/**
 * For a picture or script that a page embeds, browsers name no origin, but say that another site wants
 * it. A link that the user follows is no such case.
 */
function findEmbeddingOrigin({ headers }: IncomingMessage): string | undefined {
  const isForeign = /^(?:cross|same)-site$/.test(String(headers['sec-fetch-site']));
  if (!isForeign || headers['sec-fetch-mode'] === 'navigate') return undefined;
  return URL.canParse(headers.referer ?? '') ? new URL(headers.referer!).origin : 'another site';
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
