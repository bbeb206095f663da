/**
 * Speech is private: it goes to servers of the public network over encrypted connections, and elsewhere
 * only when the user's own settings allow it for the model.
 */
import {
  isLinkLocalAddress,
  isLoopbackAddress,
  isMetadataHost,
  isPrivateAddress,
  isRelayedAddress,
  isThisMachine,
  parseMappedIpv4,
  toPlainHost,
} from '@tarn-code/core/utils/network/addressRanges';
import {
  type ResolvedAddress,
  type ResolveHost,
  resolveNetworkTarget,
} from '@tarn-code/core/utils/network/networkTarget';
import { VoiceError } from './errorRedaction.ts';

export interface VoiceEndpoint {
  baseUrl: string;
  allowInsecureBaseUrl?: boolean;
}

export interface VoiceEndpointOptions {
  signal?: AbortSignal | undefined;
  /** Looks up names in place of the system. */
  lookupHost?: ResolveHost | undefined;
}

/**
 * Fails when no speech may go there. What it gives are the judged addresses: connect to no others, since
 * the next look-up may lead elsewhere.
 */
export async function assertVoiceBaseUrlNetworkAllowed(
  { baseUrl, allowInsecureBaseUrl = false }: VoiceEndpoint,
  { signal, lookupHost }: VoiceEndpointOptions = {},
): Promise<readonly ResolvedAddress[]> {
  const { protocol, hostname } = new URL(baseUrl);
  const host = toPlainHost(hostname);
  if (!allowInsecureBaseUrl && protocol !== 'https:' && protocol !== 'wss:') {
    throw new VoiceEndpointError(`${host} would get your speech unencrypted. ${ADVICE}`);
  }
  const { addresses } = await resolveNetworkTarget(baseUrl, 'any', signal, lookupHost);
  const reached = [host, ...addresses.map(({ address }) => address)];
  if (isThisMachine(host)) {
    if (!allowInsecureBaseUrl) throw new VoiceEndpointError(`${host} is this machine. ${ADVICE}`);
    if (reached.every(address => isLoopbackVoiceAddress(address))) return addresses;
  }
  if (isMetadataHost(host) || reached.some(isAlwaysBlockedVoiceAddress)) {
    throw new VoiceEndpointError(`${host} is no address that speech may be sent to.`);
  }
  if (!allowInsecureBaseUrl && reached.some(isPrivateNetworkIp)) {
    throw new VoiceEndpointError(`${host} lies in a private network. ${ADVICE}`);
  }
  return addresses;
}

export class VoiceEndpointError extends VoiceError {
  override name = 'VoiceEndpointError';
}

const ADVICE =
  'To allow it, set "allowInsecureBaseUrl": true for the voice model in your own settings.';

/** Networks of homes and companies. This machine is none. */
export function isPrivateNetworkIp(address: string): boolean {
  const plain = toPlainHost(address);
  if (isRelayedAddress(plain)) return true;
  if (isLoopbackHost(plain)) return false;
  const embedded = unwrapIpv6TransitionStep(plain);
  if (embedded === 'blocked') return true;
  if (embedded) return isPrivateNetworkIp(embedded.address);
  return isPrivateAddress(plain) || isLoopbackAddress(plain);
}

/** No setting opens these: nobody runs a speech service there. */
export function isAlwaysBlockedVoiceAddress(address: string): boolean {
  const plain = toPlainHost(address);
  if (isRelayedAddress(plain) || isLoopbackHost(plain)) return true;
  const embedded = unwrapIpv6TransitionStep(plain);
  if (embedded === 'blocked') return true;
  if (embedded) return isAlwaysBlockedVoiceAddress(embedded.address);
  return isLoopbackAddress(plain) || isLinkLocalAddress(plain) || isMetadataHost(plain);
}

export function isLoopbackVoiceAddress(address: string): boolean {
  const plain = toPlainHost(address);
  if (isLoopbackHost(plain)) return true;
  const embedded = unwrapIpv6TransitionStep(plain);
  if (embedded) return embedded !== 'blocked' && isLoopbackVoiceAddress(embedded.address);
  return plain.startsWith('127.');
}

/** "::" and 0.0.0.0 are no host, although systems take them for this machine. */
function isLoopbackHost(host: string): boolean {
  return isThisMachine(host) && host !== '::' && !host.startsWith('0.');
}

/** An IPv6 address may stand for an IPv4 one, and only that tells where it leads. */
export function unwrapIpv6TransitionStep(
  address: string,
): { address: string } | 'blocked' | undefined {
  const mapped = parseMappedIpv4(address);
  if (mapped === undefined && /^::ffff:/i.test(address)) return 'blocked';
  const embedded = mapped ?? readIpv4CompatibleIpv6(address) ?? readWellKnownNat64Ipv6(address);
  return embedded === undefined ? undefined : { address: embedded };
}

/** "::a00:1" is 10.0.0.1. */
export function readIpv4CompatibleIpv6(address: string): string | undefined {
  if (!address.startsWith('::') || address.startsWith('::ffff:')) return undefined;
  return readDottedQuad(address.slice(2).split(':'));
}

/** "64:ff9b::a9fe:a9fe" is 169.254.169.254. */
export function readWellKnownNat64Ipv6(address: string): string | undefined {
  if (!address.startsWith(NAT64_PREFIX)) return undefined;
  const rest = address.slice(NAT64_PREFIX.length);
  return rest === '' ? '0.0.0.0' : readDottedQuad(rest.split(':'));
}

const NAT64_PREFIX = '64:ff9b::';

function readDottedQuad(groups: readonly string[]): string | undefined {
  if (groups.length > 2 || !groups.every(group => /^[\da-f]{1,4}$/i.test(group))) return undefined;
  const [low = 0, high = 0] = groups.map(group => Number.parseInt(group, 16)).reverse();
  return [high >> 8, high & 0xff, low >> 8, low & 0xff].join('.');
}
