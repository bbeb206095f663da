/**
 * Judges where an address leads. `boundedFetch` then connects to exactly the addresses that were judged: a
 * second look-up may end up elsewhere.
 */
import { lookup } from 'node:dns/promises';
import { isIP } from 'node:net';
import { waitForAbortable } from '../async/waitForAbortable.ts';
import { isBlockedAddress, isMetadataHost, toPlainHost } from './addressRanges.ts';
import { isPrivateHost } from './fetchGuard.ts';
import { findProxy } from './proxy.ts';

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
  const addresses = findProxy(url) ? [] : await waitForAbortable(resolve(host), signal);
  const isPrivate = isNamedPrivate || addresses.some(({ address }) => isBlockedAddress(address));
  if (isPrivate && policy === 'public') {
    throw new UnsafeTargetError(`${host} does not lead to a server of the public network.`);
  }
  return { url, addresses, isPrivate };
}

async function resolveHost(host: string): Promise<ResolvedAddress[]> {
  const family = isIP(host);
  return family ? [{ address: host, family }] : await lookup(host, { all: true });
}
