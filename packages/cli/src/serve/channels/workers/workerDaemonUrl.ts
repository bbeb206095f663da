import {
  canonicalIpLiteral,
  isOwnAddress,
  listOwnAddresses,
} from '../../../channels/worker/daemonUrl.ts';
import { formatHostForAuthority } from '../../gates/listenerIdentity.ts';

interface Listener {
  hostname: string;
  port: number;
  hasTls: boolean;
}

/** Where a worker reaches the daemon that has started it. */
export function formatChannelWorkerDaemonUrl(
  { hostname, port, hasTls }: Listener,
  hasIpv6Loopback = listOwnAddresses().includes('::1'),
): string {
  const bound = hostname.trim().toLowerCase();
  const address = canonicalIpLiteral(bound);
  // The wildcards are no addresses that anybody could connect to.
  const host =
    address === '::' && hasIpv6Loopback
      ? '::1'
      : address !== undefined && WILDCARDS.includes(address)
        ? '127.0.0.1'
        : bound.replace(/^\[(.*)\]$/, '$1');
  return `${hasTls ? 'https' : 'http'}://${formatHostForAuthority(host)}:${port}`;
}

const WILDCARDS = ['::', '0.0.0.0', '::ffff:0:0'];

/** A worker gets the token of the daemon, so it must not be led to another machine. */
export function assertChannelWorkerDaemonUrlIsLocal(url: string, hostname: string): void {
  const refuse = (reason: string): never => {
    throw new Error(`Channels cannot start: --hostname "${hostname}" ${reason}`);
  };
  if (!URL.canParse(url)) {
    refuse(
      "cannot be carried in a worker URL (a zone-scoped address has no spelling the URL parser accepts). Bind to loopback, to the wildcard (0.0.0.0 / ::), or to a zone-less literal address of one of this machine's interfaces.",
    );
  }
  if (!isOwnAddress(new URL(url).hostname)) {
    refuse(
      "is not a loopback bind and does not name an address on this host, so channel workers have no local URL to reach the daemon on. Bind to loopback, to the wildcard (0.0.0.0 / ::), or to a literal address of one of this machine's interfaces.",
    );
  }
}
