/**
 * Connects to exactly the addresses that were judged. A caller that looks up a name to judge it and
 * lets the HTTP client look it up again may end up elsewhere.
 */
import { lookup } from 'node:dns/promises';
import { isIP, type LookupFunction } from 'node:net';
import type { Dispatcher } from 'undici';
import { waitForAbortable } from '../async/waitForAbortable.ts';
import { isBlockedAddress, isMetadataHost, toPlainHost } from './addressRanges.ts';
import { isPrivateHost } from './fetchGuard.ts';
import { getResolvedProxyUrl, loadHttpClient } from './proxy.ts';

export interface ResolvedAddress {
  address: string;
  family: number;
}

export type ResolveHost = (host: string) => Promise<ResolvedAddress[]>;

/** "public": nothing that leads to this machine or into a private network. */
export type TargetPolicy = 'public' | 'any';

export interface NetworkTarget {
  url: URL;
  /** Empty behind a proxy, which looks up names by itself. */
  addresses: readonly ResolvedAddress[];
  /** Some of its addresses are private, or its name is. */
  isPrivate: boolean;
}

export class UnsafeTargetError extends Error {
  override name = 'UnsafeTargetError';
}

export async function resolveNetworkTarget(
  address: string,
  policy: TargetPolicy,
  signal?: AbortSignal,
  resolve: ResolveHost = resolveHost,
): Promise<NetworkTarget> {
  const url = new URL(address);
  const host = toPlainHost(url.hostname);
  const isNamedPrivate = isPrivateHost(url.href) || isMetadataHost(host);
  const addresses = usesProxy(url) ? [] : await waitForAbortable(resolve(host), signal);
  const isPrivate =
    isNamedPrivate || addresses.some(({ address, family }) => isBlockedAddress(address, family));
  if (isPrivate && policy === 'public') {
    throw new UnsafeTargetError(`${host} does not lead to a server of the public network.`);
  }
  return { url, addresses, isPrivate };
}

/** For one request. The caller closes it. */
export async function createTargetDispatcher({
  addresses,
}: Pick<NetworkTarget, 'addresses'>): Promise<Dispatcher> {
  const { Agent, EnvHttpProxyAgent } = await loadHttpClient();
  const proxy = getResolvedProxyUrl();
  if (addresses.length === 0) {
    return new EnvHttpProxyAgent(proxy ? { httpProxy: proxy, httpsProxy: proxy } : {});
  }
  const answer: LookupFunction = (_host, options, callback) => {
    if (options.all) callback(null, [...addresses]);
    else callback(null, addresses[0]?.address ?? '', addresses[0]?.family);
  };
  return new Agent({ connect: { lookup: answer } });
}

/** Behind a proxy, only the name of a host can be judged. */
function usesProxy({ protocol, hostname, port }: URL): boolean {
  const names =
    protocol === 'https:' ? ['https_proxy', 'HTTPS_PROXY'] : ['http_proxy', 'HTTP_PROXY'];
  if (!getResolvedProxyUrl() && !names.some(name => process.env[name])) return false;
  const exceptions = (process.env['no_proxy'] ?? process.env['NO_PROXY'] ?? '').split(/[\s,]+/);
  return !exceptions.some(exception => {
    const [, name = '', exceptedPort] =
      /^(?:\*?\.)?(.*?)(?::(\d+))?$/.exec(exception.toLowerCase()) ?? [];
    if (exception === '*') return true;
    if (name === '' || (exceptedPort && exceptedPort !== port)) return false;
    return hostname === name || hostname.endsWith(`.${name}`);
  });
}

async function resolveHost(host: string): Promise<ResolvedAddress[]> {
  const family = isIP(host);
  return family ? [{ address: host, family }] : await lookup(host, { all: true });
}
