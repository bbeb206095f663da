/** Requests to remote tool servers: through the session's proxy, with the credentials there are. */
import { networkFetch } from '../utils/network/dispatchers.ts';
import { completeEvents } from './eventStream.ts';
import type { MCPServerConfig } from './mcpServerConfig.ts';
import type { McpAuthorization } from './oauth/mcpAuthorization.ts';
import {
  clearMcpOAuthRequirement,
  getProbeVersion,
  setMcpOAuthRequirement,
} from './oauth/oauthRequirements.ts';

type Fetch = (url: string | URL, init?: RequestInit) => Promise<Response>;

export function createMcpFetch(
  server: string,
  config: MCPServerConfig,
  authorization: McpAuthorization,
): Fetch {
  // The user's own header wins over whatever could be stored.
  const hasOwnToken = new Headers(config.headers).has('authorization');

  /** A few servers take the token from the address instead of the header. */
  const sendWith = (url: string | URL, init: RequestInit, token: string | undefined) => {
    const parameter = config.oauth?.tokenParamName;
    if (!token || !parameter) return networkFetch(url, withToken(init, token));
    const address = new URL(url);
    address.searchParams.set(parameter, token);
    return networkFetch(address, init);
  };

  return async (url, init = {}) => {
    const version = getProbeVersion(server, config);
    const token = hasOwnToken ? undefined : await authorization.getToken();
    let response = await sendWith(url, init, token);
    if (response.status === 401 && !hasOwnToken && (await authorization.renewToken(token))) {
      await response.body?.cancel();
      response = await sendWith(url, init, await authorization.getToken());
    }
    if (response.status === 401 && version === getProbeVersion(server, config)) {
      const challenge = response.headers.get('www-authenticate') ?? undefined;
      setMcpOAuthRequirement(server, config, challenge);
    } else if (response.ok && token) {
      clearMcpOAuthRequirement(server, config);
    }
    const isRefused = response.status >= 400 && response.status !== 401;
    const isOptional = config.httpUrl !== undefined && isStreamableHttpGetSseRequest(init);
    if (!isRefused || !isOptional) return completeEvents(response, init.body);
    // Servers without this stream say so in many ways; the protocol knows only this one.
    await response.body?.cancel();
    return new Response(null, { status: 405 });
  };
}

function withToken(init: RequestInit, token: string | undefined): RequestInit {
  if (!token) return init;
  const headers = new Headers(init.headers);
  headers.set('authorization', `Bearer ${token}`);
  return { ...init, headers };
}

/** Whether the request opens the stream on which a server speaks unasked. */
export function isStreamableHttpGetSseRequest({ method = 'GET', headers }: RequestInit): boolean {
  const given = new Headers(headers);
  if (method.toUpperCase() !== 'GET' || given.has('last-event-id')) return false;
  const accepted = (given.get('accept') ?? '').split(',');
  return accepted.some(type => type.split(';', 1)[0]?.trim().toLowerCase() === 'text/event-stream');
}
