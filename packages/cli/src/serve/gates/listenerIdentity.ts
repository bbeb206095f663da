import type { IncomingMessage } from 'node:http';
import { isIP } from 'node:net';

/** The listener that a request has come through. */
export interface ListenerIdentity {
  /** "local-control" is open to paired devices on the local network. */
  kind: 'primary' | 'local-control';
  /** Host and port of a local-control listener, as a `Host` header spells them. */
  authority?: string;
  origin?: string;
  /** Of what paired devices have to show. */
  secretDigest?: Buffer;
}

const identities = new WeakMap<object, ListenerIdentity>();
const PRIMARY: ListenerIdentity = { kind: 'primary' };

/** Called with the server of the listener, before it takes requests. */
export function nameListener(server: object, identity: ListenerIdentity): void {
  identities.set(server, identity);
}

export function listenerIdentityOf({ socket }: Pick<IncomingMessage, 'socket'>): ListenerIdentity {
  const server = Reflect.get(socket, 'server');
  return (typeof server === 'object' && server && identities.get(server)) || PRIMARY;
}

/** Whether only programs on this machine can reach an address. */
export function isLoopbackBind(host: string): boolean {
  const name = host.toLowerCase().replace(/^\[|\]$/g, '');
  if (name === 'localhost' || name === '::1') return true;
  // `::ffff:127.0.0.1` is how a socket for both families names a caller of the old one.
  const address = name.replace(/^::ffff:/, '');
  return isIP(address) === 4 && address.startsWith('127.');
}

/** As a `Host` header carries it. */
export function formatHostForAuthority(host: string): string {
  return isIP(host) === 6 ? `[${host}]` : host;
}
