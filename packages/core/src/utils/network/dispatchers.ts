/** Pools of connections, one for each way into the network, kept until the process ends. */
import type { RequestInit as ClientRequestInit, Dispatcher } from 'undici';
import { type HttpClient, loadHttpClient } from './httpClient.ts';
import { nameHost } from './networkError.ts';
import { findProxy, getResolvedProxyUrl, resolveProxyUrl, setResolvedProxyUrl } from './proxy.ts';
import { followRedirects } from './redirects.ts';

export type RuntimeFetch = typeof globalThis.fetch;

/**
 * Sends every request of the process through the configured proxy, also those of libraries that ask
 * for no way of their own. Hosts in `NO_PROXY` are still reached directly.
 */
export async function resolveProxy(
  commandLineValue: string | undefined,
  settingsValue: string | undefined,
): Promise<string | undefined> {
  const url = resolveProxyUrl(commandLineValue, settingsValue);
  setResolvedProxyUrl(url);
  if (url) {
    const { setGlobalDispatcher } = await loadHttpClient();
    setGlobalDispatcher(await getOrCreateSharedDispatcher(url));
  }
  return url;
}

/**
 * A `fetch` for our own requests and those of client libraries. No time-out of the transport cuts a slow
 * answer: each caller has limits of its own. Another server never gets a key.
 */
export function createDispatcherFetch(
  getDispatcher: () => Promise<Dispatcher>,
  maxRedirects?: number,
): RuntimeFetch {
  const send = async (url: URL, init: RequestInit) => {
    // The HTTP client is loaded with the first request.
    const client = await loadHttpClient();
    // Both describe the same members; only forms are of a class of their own, and are never sent.
    const options = { ...(init as ClientRequestInit), dispatcher: await getDispatcher() };
    // Its class is the global one by now, which only the types don't know.
    const response: unknown = await client.fetch(url, options);
    return response as Response;
  };
  return async (input, given = {}) => {
    const init = input instanceof Request ? { ...(await readRequest(input)), ...given } : given;
    const url = new URL(input instanceof Request ? input.url : input);
    try {
      return await followRedirects(send, url, init, maxRedirects);
    } catch (error) {
      throw init.signal?.aborted ? error : nameHost(error, url);
    }
  };
}

/** The way of all requests that have none of their own. */
export const networkFetch = createDispatcherFetch(() => getOrCreateMcpDispatcher());

/** A redirect may need the body a second time. */
async function readRequest(request: Request): Promise<RequestInit> {
  const { method, headers, redirect, signal } = request;
  const body = request.body ? { body: await request.arrayBuffer() } : {};
  return { method, headers, redirect, signal, ...body };
}

/** Model calls without a configured proxy follow the environment's proxy variables. */
export function getModelDispatcher(proxyUrl: string | undefined): Promise<Dispatcher> {
  return proxyUrl ? getOrCreateSharedDispatcher(proxyUrl) : getEnvironmentDispatcher();
}

/** For tool servers and all else: the pool of the model calls, if those have a configured proxy. */
export function getOrCreateMcpDispatcher(insecure = isInsecureMode()): Promise<Dispatcher> {
  const proxyUrl = getResolvedProxyUrl();
  return proxyUrl
    ? getOrCreateSharedDispatcher(proxyUrl, insecure)
    : getEnvironmentDispatcher(insecure);
}

export function getOrCreateSharedDispatcher(
  proxyUrl: string,
  insecure = isInsecureMode(),
): Promise<Dispatcher> {
  return getOrCreate(proxyUrl, insecure, proxyUrl);
}

function getEnvironmentDispatcher(insecure = isInsecureMode()): Promise<Dispatcher> {
  return getOrCreate('__env_proxy__', insecure, undefined);
}

async function getOrCreate(
  name: string,
  insecure: boolean,
  proxyUrl: string | undefined,
): Promise<Dispatcher> {
  const client = await loadHttpClient();
  // Nothing is awaited from here on, so two first requests can't make two pools.
  const key = insecure ? `${name}#insecure` : name;
  const existing = dispatchers.get(key);
  if (existing) return existing;
  const dispatcher = createDispatcher(client, proxyUrl, insecure);
  dispatchers.set(key, dispatcher);
  return dispatcher;
}

const dispatchers = new Map<string, Dispatcher>();

/** Asks for each request whether it goes through a proxy, and through which. */
function createDispatcher(
  { Agent, ProxyAgent }: HttpClient,
  configuredProxy: string | undefined,
  insecure: boolean,
): Dispatcher {
  const settings = { headersTimeout: 0, bodyTimeout: 0, keepAliveTimeout: 60_000 };
  const proxies = new Map<string, Dispatcher>();
  const getProxyAgent = (uri: string) => {
    const known = proxies.get(uri);
    if (known) return known;
    const tls = insecure ? { requestTls: UNVERIFIED, proxyTls: UNVERIFIED } : {};
    const agent = new ProxyAgent({ ...settings, ...tls, uri });
    proxies.set(uri, agent);
    return agent;
  };
  class RoutingAgent extends Agent {
    override dispatch(
      options: Dispatcher.DispatchOptions,
      handler: Dispatcher.DispatchHandler,
    ): boolean {
      const proxy = findProxy(options.origin ?? '', configuredProxy);
      return proxy
        ? getProxyAgent(proxy).dispatch(options, handler)
        : super.dispatch(options, handler);
    }
  }
  return new RoutingAgent({ ...settings, ...(insecure && { connect: UNVERIFIED }) });
}

const UNVERIFIED = { rejectUnauthorized: false };

function isInsecureMode(): boolean {
  return process.env['NODE_TLS_REJECT_UNAUTHORIZED'] === '0';
}
