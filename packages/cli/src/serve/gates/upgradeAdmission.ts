import type { IncomingMessage } from 'node:http';
import { type Credentials, createBearerGate } from './bearerAuth.ts';
import type { Gate } from './gate.ts';
import type { MutableOriginAllowlist } from './originAllowlist.ts';
import { judgeOrigin } from './originGate.ts';

/**
 * An upgrade to a WebSocket passes no middleware, and any page that the user visits may ask for one. So
 * these judge it before the handshake, in this order: `host`, whether there is such a path, `origin`, `token`.
 */
export interface UpgradeGates {
  host: Gate;
  origin: Gate;
  token: Gate;
}

export function createUpgradeGates(
  host: Gate,
  allowlist: MutableOriginAllowlist,
  credentials: Credentials,
): UpgradeGates {
  return {
    host,
    // "null" is a page without an origin of its own, such as a frame that shows what a stranger has written.
    origin: request =>
      request.headers.origin === 'null' ? REFUSED_ORIGIN : judgeOrigin(request, allowlist),
    token: createBearerGate(credentials, extractUpgradeBearer),
  };
}

/** Pages can set no header for a socket, so they send the token as the name of a protocol. */
export function extractUpgradeBearer({
  headers,
}: Pick<IncomingMessage, 'headers'>): string | undefined {
  const { authorization = '' } = headers;
  const end = authorization.indexOf(' ');
  const token = authorization.slice(end).trim();
  if (end > 0 && authorization.slice(0, end).toLowerCase() === 'bearer' && token) return token;
  const offered = (headers['sec-websocket-protocol'] ?? '').split(',').map(name => name.trim());
  return offered
    .filter(isBearerProtocol)
    .map(name => Buffer.from(name.slice(BEARER_PROTOCOL_PREFIX.length), 'base64url').toString())
    .find(Boolean);
}

/** A browser gives up when the server picks none of the names that it has offered. The token is never sent back. */
export function pickSocketProtocol(offered: ReadonlySet<string>): string | false {
  return [...offered].find(name => !isBearerProtocol(name)) ?? false;
}

const isBearerProtocol = (name: string) => name.startsWith(BEARER_PROTOCOL_PREFIX);

const BEARER_PROTOCOL_PREFIX = 'tarn-bearer.';
const REFUSED_ORIGIN = {
  status: 403,
  body: { error: 'Pages without an origin may not use this daemon.', code: 'origin_not_allowed' },
};
