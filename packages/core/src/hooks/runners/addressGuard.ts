/** Keeps HTTP hooks from metadata services of clouds, and from private networks unless allowed. */
import { lookup } from 'node:dns/promises';
import {
  isMetadataHost,
  isPrivateAddress,
  toPlainHost,
} from '../../utils/network/addressRanges.ts';
import type { ResolvedAddress, ResolveHost } from '../../utils/network/networkTarget.ts';

export type HostVerdict =
  /** Only these may be connected to: a second look-up might give others. */
  { ok: true; addresses: ResolvedAddress[] } | { ok: false; error: string };

/**
 * Judges the name as written first, then each address it resolves to. One bad address refuses the
 * whole host, even if the others would pass.
 */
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
  // Comes before the private check and ignores `allowPrivateNetwork`: that permission does not
  // open metadata hosts.
  if (isMetadataHost(host)) return refuse('is a cloud metadata endpoint');
  const isBlocked = (address: string) => !allowPrivateNetwork && isPrivateAddress(address);
  if (isBlocked(host)) return refuse('is in a private/link-local range');

  // A failed look-up counts as no addresses, so the verdict is then `ok` with an empty list.
  const addresses = await resolve(host).catch(() => []);
  for (const { address } of addresses) {
    // A harmless-looking name may point to a metadata address, so the test is repeated on each
    // result.
    if (isMetadataHost(address)) {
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
  // Asks for all addresses; by default `lookup` gives just one, and the rest would go unjudged.
  return lookup(host, { all: true });
}
