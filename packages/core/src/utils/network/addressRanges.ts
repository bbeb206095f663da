/** Which addresses lead to this machine, into private networks and nowhere. Each caller judges by itself. */
import { BlockList, isIPv4, isIPv6 } from 'node:net';

type Range = readonly [network: string, prefix: number];

/** Networks of companies, homes, clouds and containers. */
const PRIVATE_RANGES: readonly Range[] = [
  ...([
    ['0.0.0.0', 8],
    ['10.0.0.0', 8],
    ['100.64.0.0', 10],
    ['169.254.0.0', 16],
  ] as const),
  ...([
    ['172.16.0.0', 12],
    ['192.168.0.0', 16],
  ] as const),
  ...([
    ['::', 128],
    ['fc00::', 7],
    ['fe80::', 10],
  ] as const),
];
/** Systems take a connection to "no address" for one to this machine. */
const LOOPBACK_RANGES: readonly Range[] = [
  ['0.0.0.0', 8],
  ['127.0.0.0', 8],
  ['::', 128],
  ['::1', 128],
];
/** For examples, tests, groups and the future: no server of the public network lives there. */
const RESERVED_RANGES: readonly Range[] = [
  ...([
    ['192.0.0.0', 24],
    ['192.0.2.0', 24],
    ['198.18.0.0', 15],
    ['198.51.100.0', 24],
  ] as const),
  ...([
    ['203.0.113.0', 24],
    ['224.0.0.0', 4],
    ['240.0.0.0', 4],
  ] as const),
  ...([
    ['192.88.99.0', 24],
    ['2001:2::', 32],
    ['2001:10::', 28],
    ['2001:30::', 28],
    ['2001:db8::', 32],
  ] as const),
];
const PUBLIC_V6_RANGES: readonly Range[] = [['2000::', 3]];

/** Only machines on the same cable have them; clouds answer there with the keys of a machine. */
const LINK_LOCAL_RANGES: readonly Range[] = [
  ['169.254.0.0', 16],
  ['fe80::', 10],
];
/** They lead to an IPv4 address that only a relay on the way knows. */
const RELAYED_V6_RANGES: readonly Range[] = [
  ['2001::', 32],
  ['2002::', 16],
  ['64:ff9b:1::', 48],
  ['::ffff:0:0:0', 96],
];

export function isLinkLocalAddress(address: string): boolean {
  return contains(LINK_LOCAL_RANGES, address);
}

export function isRelayedAddress(address: string): boolean {
  return findFamily(address) === 6 && getList(RELAYED_V6_RANGES).check(address, 'ipv6');
}

export function isPrivateAddress(address: string): boolean {
  return contains(PRIVATE_RANGES, address);
}

export function isLoopbackAddress(address: string): boolean {
  return contains(LOOPBACK_RANGES, address);
}

/** By this name a container reaches the machine on which it runs. */
export const CONTAINER_HOST = 'host.docker.internal';

/** Whether a host, as addresses and proxies name it, is the machine on which this process runs. */
export function isThisMachine(host: string): boolean {
  const plain = toPlainHost(host);
  return plain === 'localhost' || plain.endsWith('.localhost') || isLoopbackAddress(plain);
}

/** Whether no server of the public network can have this address. */
export function isBlockedAddress(address: string): boolean {
  return !isPublicIpAddress(address);
}

/** False for names, too: only what they lead to can be judged. */
export function isPublicIpAddress(address: string): boolean {
  const plain = toPlainHost(address).replace(/%.*/, '');
  const family = findFamily(plain);
  if (family === 4) {
    return ![PRIVATE_RANGES, LOOPBACK_RANGES, RESERVED_RANGES].some(ranges =>
      contains(ranges, plain),
    );
  }
  if (family === 0) return false;
  const embedded = parseEmbeddedIpv4(expandIpv6Groups(plain));
  if (embedded) return isPublicIpAddress(embedded);
  return contains(PUBLIC_V6_RANGES, plain) && !contains(RESERVED_RANGES, plain);
}

/** The IPv4 address to which one of the other kind leads. Phones reach all older servers in this way. */
function parseEmbeddedIpv4(groups: readonly number[]): string | undefined {
  const [first, second = 0, third = 0] = groups;
  const [high = 0, low = 0] = groups.slice(6);
  const beginning = groups
    .slice(0, 6)
    .map(group => group.toString(16))
    .join(':');
  if (EMBEDDING_PREFIXES.has(beginning)) return toIpv4(high, low);
  if (first === 0x2002) return toIpv4(second, third);
  // This kind writes each bit the other way round.
  return first === 0x2001 && second === 0 ? toIpv4(high ^ 0xffff, low ^ 0xffff) : undefined;
}

const EMBEDDING_PREFIXES: ReadonlySet<string> = new Set([
  '0:0:0:0:0:0',
  '0:0:0:0:0:ffff',
  '0:0:0:0:ffff:0',
  '64:ff9b:0:0:0:0',
]);

/** The eight numbers of a valid address: `::1` and `::ffff:1.2.3.4` leave some out. */
function expandIpv6Groups(address: string): number[] {
  // URLs write all addresses in the same way, without dots.
  const [left = [], right = []] = new URL(`http://[${address}]`).hostname
    .slice(1, -1)
    .split('::')
    .map(side => side.split(':').filter(Boolean));
  const gap = Array<string>(8 - left.length - right.length).fill('0');
  return [...left, ...gap, ...right].map(group => Number.parseInt(group, 16));
}

function toIpv4(high: number, low: number): string {
  return [high >> 8, high & 0xff, low >> 8, low & 0xff].join('.');
}

const METADATA_HOSTS: ReadonlySet<string> = new Set([
  '169.254.169.254',
  '169.254.170.2',
  '100.100.100.200',
  'metadata.google.internal',
]);
const METADATA_V6: readonly Range[] = [['fd00:ec2::254', 128]];

/** Clouds give the keys of a machine to every program that asks there. */
export function isMetadataHost(host: string): boolean {
  const plain = toPlainHost(host);
  const address = parseMappedIpv4(plain) ?? plain;
  return METADATA_HOSTS.has(address) || contains(METADATA_V6, address);
}

/** URLs write IPv6 addresses in brackets, and a dot at the end changes nothing. */
export function toPlainHost(host: string): string {
  return host
    .toLowerCase()
    .replace(/\.$/, '')
    .replace(/^\[(.*)\]$/, '$1');
}

/** The IPv4 address inside of `::ffff:10.0.0.1` and of `::ffff:a00:1`. */
export function parseMappedIpv4(address: string): string | undefined {
  const tail = /^::ffff:(.*)$/.exec(address.toLowerCase())?.[1];
  if (tail === undefined) return undefined;
  if (findFamily(tail) === 4) return tail;
  const groups = /^([\da-f]{1,4}):([\da-f]{1,4})$/.exec(tail)?.slice(1);
  return groups
    ?.map(group => Number.parseInt(group, 16))
    .flatMap(group => [group >> 8, group & 0xff])
    .join('.');
}

function contains(ranges: readonly Range[], address: string): boolean {
  const list = getList(ranges);
  // A zone names the network card, not the address.
  const plain = address.replace(/%.*/, '');
  const mapped = parseMappedIpv4(plain);
  if (mapped) return list.check(mapped, 'ipv4');
  const family = findFamily(plain);
  return family !== 0 && list.check(plain, family === 6 ? 'ipv6' : 'ipv4');
}

/** `isIP`, but for what holds no colon without its long pattern, which every start would compile. */
function findFamily(address: string): 0 | 4 | 6 {
  if (address.includes(':')) return isIPv6(address) ? 6 : 0;
  return isIPv4(address) ? 4 : 0;
}

/** Made when it is asked for: most runs meet no address. */
function getList(ranges: readonly Range[]): BlockList {
  const known = lists.get(ranges);
  if (known) return known;
  const list = new BlockList();
  lists.set(ranges, list);
  for (const [network, prefix] of ranges) {
    list.addSubnet(network, prefix, network.includes(':') ? 'ipv6' : 'ipv4');
  }
  return list;
}

const lists = new Map<readonly Range[], BlockList>();
