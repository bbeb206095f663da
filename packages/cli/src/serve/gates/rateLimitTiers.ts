import type { IncomingMessage } from 'node:http';
import { isClientId } from '../http/requestParsing.ts';
import { isLoopbackBind } from './listenerIdentity.ts';

export type RateLimitTier = 'prompt' | 'mutation' | 'read';

/** Nothing for what is never counted: signs of life, and streams that stay open. */
export function resolveTier(
  method: string,
  path: string,
  workspaceQualifiedAcpEnabled: boolean,
): RateLimitTier | undefined {
  const plain = path.length > 1 && path.endsWith('/') ? path.slice(0, -1) : path;
  const isOfSession = (end: string) => plain.startsWith('/session/') && plain.endsWith(end);
  const isReading = method === 'GET' || method === 'HEAD';
  if (method === 'OPTIONS' || (isReading && plain === '/health')) return undefined;
  if (method === 'POST' && isOfSession('/heartbeat')) return undefined;
  if (method === 'GET' && isOfSession('/events')) return undefined;
  if (plain === '/acp' || plain.startsWith('/acp/')) return undefined;
  if (workspaceQualifiedAcpEnabled && QUALIFIED_ACP.test(plain)) return undefined;
  if (method === 'POST' && isOfSession('/prompt')) return 'prompt';
  return isReading ? 'read' : 'mutation';
}

/** Whose requests count together. On this machine all have the same address, so only their names tell them apart. */
export function createKeyExtractor(hostname: string): (request: IncomingMessage) => string {
  const isLocal = isLoopbackBind(hostname);
  return ({ headers, socket }) => {
    const given = headers['x-tarn-client-id'];
    const clientId = typeof given === 'string' && isClientId(given) ? given : undefined;
    if (isLocal) return clientId === undefined ? 'anonymous' : `cid:${clientId}`;
    const address = normalizeIp(socket.remoteAddress);
    return clientId === undefined ? address : `${address}:${clientId}`;
  };
}

/** The same machine may come as `::ffff:10.0.0.7`. */
function normalizeIp(address: string | undefined): string {
  return address?.toLowerCase().replace(/^::ffff:(?=\d+\.)/, '') ?? 'unknown';
}

const QUALIFIED_ACP = /^\/workspaces\/[^/]+\/acp(?:\/|$)/;
