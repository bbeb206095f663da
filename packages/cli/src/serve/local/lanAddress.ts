import { type NetworkInterfaceInfo, networkInterfaces } from 'node:os';
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';

/** An address by which the user's other devices reach this machine. */
export interface LanCandidate {
  interfaceName: string;
  address: string;
}

export type NetworkInterfaces = NodeJS.Dict<NetworkInterfaceInfo[]>;

/** Without a choice of the user there has to be exactly one: which network others may come from is his to say. */
export function selectLanAddress(
  preferredAddress?: string,
  interfaces: NetworkInterfaces = networkInterfaces(),
): LanCandidate {
  const candidates = listLanCandidates(interfaces);
  const [first] = candidates;
  if (!first) throw new NoLanInterfaceError();
  if (preferredAddress !== undefined) {
    const wanted = candidates.find(({ address }) => address === preferredAddress);
    if (!wanted) throw new UnknownLanInterfaceError(preferredAddress, candidates);
    return wanted;
  }
  if (candidates.length > 1) throw new AmbiguousLanInterfaceError(candidates);
  return first;
}

export function listLanCandidates(
  interfaces: NetworkInterfaces = networkInterfaces(),
): LanCandidate[] {
  return Object.keys(interfaces)
    .filter(name => !isSoftwareNetwork(name))
    .sort()
    .flatMap(interfaceName =>
      (interfaces[interfaceName] ?? [])
        .filter(
          ({ family, internal, address }) => family === 'IPv4' && !internal && isLanIpv4(address),
        )
        .map(({ address }) => ({ interfaceName, address })),
    );
}

export function isLanIpv4(address: string): boolean {
  const parts = address.split('.').map(part => (/^\d+$/.test(part) ? Number(part) : Number.NaN));
  const [first = 0, second = 0] = parts;
  if (parts.length !== 4 || !parts.every(part => part <= 255)) return false;
  return (
    first === 10 ||
    (first === 172 && second >= 16 && second <= 31) ||
    (first === 192 && second === 168) ||
    (first === 169 && second === 254)
  );
}

/** Tunnels, and the networks of containers and virtual machines. No phone is in them. */
export function isSoftwareNetwork(name: string): boolean {
  return /vpn/i.test(name) || SOFTWARE_NETWORK.test(name);
}

const SOFTWARE_NETWORK = new RegExp(
  `(?:^|[ _.-])(?:${[
    'utun|tun|tap|ppp|ipsec|wg|wireguard|tailscale|zerotier|zt[a-z0-9]*|hamachi|nordlynx|proton|wintun',
    'docker|veth[0-9a-f]*|vmnet|vboxnet|vethernet|virtualbox|host[- ]only|podman|cni|lxcbr|lxdbr',
    'flannel|virbr|br-[0-9a-f]+|bridge(?=\\d)',
    'anyconnect|globalprotect|pulse[-\\s]secure|forticlient|fortinet|ivanti|cisco[ _-]secure',
    'citrix|sonicwall|cloudflare',
  ].join('|')})(?=[\\d _.-]|$)`,
  'i',
);

export class NoLanInterfaceError extends ServeError {
  override readonly name = 'NoLanInterfaceError';

  constructor() {
    super('This machine is in no local network.', { status: 409, code: 'no_lan_interface' });
  }
}

export class AmbiguousLanInterfaceError extends ServeError {
  override readonly name = 'AmbiguousLanInterfaceError';

  constructor(candidates: readonly LanCandidate[]) {
    const names = candidates.map(each => `${each.interfaceName} (${each.address})`);
    super(
      `Multiple local networks are available; choose which one to expose: ${names.join(', ')}`,
      { status: 409, code: 'ambiguous_lan_interface', fields: { interfaces: candidates } },
    );
  }
}

export class UnknownLanInterfaceError extends ServeError {
  override readonly name = 'UnknownLanInterfaceError';

  constructor(address: string, candidates: readonly LanCandidate[]) {
    super(
      `${address} is not a private IPv4 address on this host right now. The network may have changed since the list was fetched.`,
      { status: 409, code: 'unknown_lan_interface', fields: { interfaces: candidates } },
    );
  }
}
