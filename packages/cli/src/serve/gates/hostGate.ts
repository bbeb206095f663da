import type { IncomingMessage } from 'node:http';
import type { Gate, Refusal } from './gate.ts';
import { formatHostForAuthority, isLoopbackBind, listenerIdentityOf } from './listenerIdentity.ts';

/**
 * A page on the internet can make its own name lead to this machine. Its requests then come from here,
 * but their `Host` still names the page.
 */
export function hostAllowlist(bindHost: string, getPort: () => number): Gate {
  const judgePrimary = buildPrimaryHostGate(bindHost, getPort);
  return request => {
    const { kind, authority, origin } = listenerIdentityOf(request);
    if (kind !== 'local-control') return judgePrimary(request);
    const host = readHost(request);
    const browserHost = origin && new URL(origin).host.toLowerCase();
    return authority && (host === authority || host === browserHost) ? undefined : REFUSED;
  };
}

/**
 * Under this name programs in containers call, which are not the user's own. In a hostile network it may also lead
 * a browser to a page there first and to this machine next, and then that page seems to be the daemon's.
 */
export function isFromContainer(request: Pick<IncomingMessage, 'headers'>): boolean {
  return readHost(request).split(':')[0] === CONTAINER_HOST;
}

function buildPrimaryHostGate(bindHost: string, getPort: () => number): Gate {
  if (!isLoopbackBind(bindHost)) return () => undefined;
  let known: { port: number; hosts: ReadonlySet<string> } = { port: -1, hosts: new Set() };
  return request => {
    const port = getPort();
    if (known.port !== port) known = { port, hosts: listHosts(bindHost, port) };
    return known.hosts.has(readHost(request)) ? undefined : REFUSED;
  };
}

function listHosts(bindHost: string, port: number): ReadonlySet<string> {
  const own = formatHostForAuthority(bindHost).toLowerCase();
  const names = ['localhost', '127.0.0.1', '[::1]', CONTAINER_HOST, own];
  // Browsers leave out the port that goes without saying.
  const isImplied = port === 80 || port === 443;
  return new Set(names.flatMap(name => [`${name}:${port}`, ...(isImplied ? [name] : [])]));
}

function readHost({ headers }: Pick<IncomingMessage, 'headers'>): string {
  return (headers.host ?? '').toLowerCase();
}

/** By it, a container reaches the machine that runs it. */
const CONTAINER_HOST = 'host.docker.internal';
const REFUSED: Refusal = { status: 403, body: { error: 'Invalid Host header' } };
