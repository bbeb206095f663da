/**
 * Requests of a sign-in. A tool server names the places, and must not reach through this program what it can't reach
 * by itself: a service on this machine may take any request for one of its user.
 */
import { isLoopbackAddress, isThisMachine } from '../../utils/network/addressRanges.ts';
import { boundedFetch, expectResponse } from '../../utils/network/boundedFetch.ts';
import {
  type NetworkTarget,
  resolveNetworkTarget,
  UnsafeTargetError,
} from '../../utils/network/networkTarget.ts';
import { followRedirects } from '../../utils/network/redirects.ts';
import type { MCPServerConfig } from '../mcpServerConfig.ts';
import { isFromProject } from '../serverAdmission.ts';

export type SignInFetch = (address: string, request?: RequestInit) => Promise<Response>;

/** Fails for a place that is nearer to this machine than the server. Hosts that the user has given are open. */
export function createSignInFetch(server: MCPServerConfig): SignInFetch {
  const { authorizationUrl, tokenUrl, registrationUrl } = server.oauth ?? {};
  const configured = hasOwnSignIn(server) ? [authorizationUrl, tokenUrl, registrationUrl] : [];
  const given = configured.flatMap(url => (url && URL.canParse(url) ? new URL(url).host : []));
  let home: Promise<NetworkTarget> | undefined;
  const send = async (url: URL, { method = 'GET', headers, body, signal }: RequestInit) => {
    home ??= resolveNetworkTarget(server.httpUrl ?? server.url ?? '', 'any');
    const target = given.includes(url.host)
      ? undefined
      : await findTarget(url, await home, signal ?? undefined);
    const answer = await boundedFetch(url, {
      ...LIMITS,
      method,
      headers: Object.fromEntries(new Headers(headers)),
      ...(typeof body === 'string' && { body }),
      ...(target && { addresses: target.addresses }),
      signal: signal ?? undefined,
    });
    const { status, statusText, headers: received, body: content } = expectResponse(answer);
    const text = content.length > 0 ? content.toString() : null;
    return new Response(text, { status, statusText, headers: received });
  };
  return (address, request = {}) => followRedirects(send, new URL(address), request);
}

/** Whether what is configured for the sign-in comes from the user himself. */
export function hasOwnSignIn(server: MCPServerConfig): boolean {
  return !isFromProject(server) && !server.extensionName;
}

async function findTarget(
  { href }: URL,
  home: NetworkTarget,
  signal: AbortSignal | undefined,
): Promise<NetworkTarget> {
  const target = await resolveNetworkTarget(href, home.isPrivate ? 'any' : 'public', signal);
  if (!leadsToThisMachine(target) || leadsToThisMachine(home)) return target;
  throw new UnsafeTargetError(`${target.url.host} is on this machine, and the tool server is not.`);
}

function leadsToThisMachine({ url, addresses }: NetworkTarget): boolean {
  return isThisMachine(url.hostname) || addresses.some(each => isLoopbackAddress(each.address));
}

const LIMITS = { timeoutMs: 30_000, maxBytes: 1024 * 1024 };
