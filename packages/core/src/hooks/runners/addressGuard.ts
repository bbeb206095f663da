/** Keeps HTTP hooks from metadata services of clouds, and from private networks unless allowed. */
import { lookup } from 'node:dns/promises';
import { isIP } from 'node:net';

export interface ResolvedAddress {
  address: string;
  family: number;
}

export type ResolveHost = (host: string) => Promise<ResolvedAddress[]>;

export type HostVerdict =
  /** Only these may be connected to: a second look-up might give others. */
  { ok: true; addresses: ResolvedAddress[] } | { ok: false; error: string };

export async function validateResolvedHost(
  hostname: string,
  allowPrivateNetwork = false,
  resolve: ResolveHost = resolveHost,
): Promise<HostVerdict> {
  const host = toPlainHost(hostname);
  const refuse = (reason: string): HostVerdict => ({
    ok: false,
    error: `HTTP hook blocked: ${host} ${reason}`,
  });
  if (isMetadataAddress(host)) return refuse('is a cloud metadata endpoint');
  const isBlocked = (address: string) => !allowPrivateNetwork && isBlockedAddress(address);
  if (isBlocked(host)) return refuse('is in a private/link-local range');

  const addresses = await resolve(host).catch(() => []);
  for (const { address } of addresses) {
    if (isMetadataAddress(address)) {
      return refuse(`resolves to ${address} (cloud metadata endpoint)`);
    }
    if (isBlocked(address)) {
      return refuse(
        `resolves to ${address} (private/link-local). Loopback (127.0.0.1, ::1) is allowed.`,
      );
    }
  }
  return { ok: true, addresses };
}

function resolveHost(host: string): Promise<ResolvedAddress[]> {
  return lookup(host, { all: true });
}

/** URLs write IPv6 addresses in brackets, and a dot at the end changes nothing. */
function toPlainHost(host: string): string {
  return host
    .toLowerCase()
    .replace(/\.$/, '')
    .replace(/^\[(.*)\]$/, '$1');
}

export function isMetadataAddress(host: string): boolean {
  const address = extractMappedIPv4(host) ?? host;
  return METADATA_HOSTS.has(address) || isSameIPv6(address, 'fd00:ec2::254');
}

const METADATA_HOSTS: ReadonlySet<string> = new Set([
  '169.254.169.254',
  '169.254.170.2',
  '100.100.100.200',
  'metadata.google.internal',
]);

function isSameIPv6(one: string, other: string): boolean {
  const groups = expandIPv6Groups(one);
  return groups !== undefined && groups.join() === expandIPv6Groups(other)?.join();
}

export function isBlockedAddress(address: string): boolean {
  switch (isIP(address)) {
    case 4:
      return isBlockedV4(address);
    case 6:
      return isBlockedV6(address);
    default:
      return false;
  }
}

function isBlockedV4(address: string): boolean {
  const [a = 0, b = 0] = address.split('.').map(Number);
  return (
    [0, 10].includes(a) ||
    (a === 169 && b === 254) ||
    (a === 172 && b >= 16 && b <= 31) ||
    (a === 100 && b >= 64 && b <= 127) ||
    (a === 192 && b === 168)
  );
}

function isBlockedV6(address: string): boolean {
  const groups = expandIPv6Groups(address);
  if (!groups) return false;
  const mapped = extractMappedIPv4(address);
  if (mapped) return isBlockedV4(mapped);
  const [first = 0] = groups;
  const isUnspecified = groups.every(group => group === 0);
  const isUniqueLocal = first >= 0xfc00 && first <= 0xfdff;
  const isLinkLocal = first >= 0xfe80 && first <= 0xfebf;
  return isUnspecified || isUniqueLocal || isLinkLocal;
}

/** The IPv4 address inside of `::ffff:10.0.0.1`. */
export function extractMappedIPv4(address: string): string | undefined {
  const groups = expandIPv6Groups(address);
  if (groups?.slice(0, 6).join() !== '0,0,0,0,0,65535') return undefined;
  return groups
    .slice(6)
    .flatMap(group => [group >> 8, group & 0xff])
    .join('.');
}

/** The eight numbers of an IPv6 address. */
export function expandIPv6Groups(address: string): number[] | undefined {
  // A zone names the network card, not the address.
  const plain = address.toLowerCase().replace(/%.*$/, '');
  if (isIP(plain) !== 6) return undefined;
  const hexadecimal = plain.replace(/(\d+)\.(\d+)\.(\d+)\.(\d+)$/, (_, ...bytes: string[]) => {
    const [a = 0, b = 0, c = 0, d = 0] = bytes.map(Number);
    return `${(a * 256 + b).toString(16)}:${(c * 256 + d).toString(16)}`;
  });
  const [head = [], tail = []] = hexadecimal
    .split('::')
    .map(side => side.split(':').filter(Boolean));
  const zeros = Array.from({ length: 8 - head.length - tail.length }, () => '0');
  return [...head, ...zeros, ...tail].map(group => Number.parseInt(group, 16));
}
