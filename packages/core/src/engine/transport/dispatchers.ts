/** Pools of connections, one for each way into the network, kept until the process ends. */
import type { RequestInit as ClientRequestInit, Dispatcher, EnvHttpProxyAgent } from 'undici';
import { isAbortError } from '../../utils/errors/errors.ts';
import {
  getResolvedProxyUrl,
  loadHttpClient,
  normalizeProxyUrl,
} from '../../utils/network/proxy.ts';
import { getTransportCode } from '../retry/errorClassification.ts';
import { limitErrorBody } from './answerLimits.ts';
import { replaceHalfCharacters } from './halfCharacters.ts';
import { stayOnHost } from './redirects.ts';

export type RuntimeFetch = typeof globalThis.fetch;

/**
 * What a provider's client library is constructed with. Its requests go through the pool that all
 * model calls share, where no time-out of the transport cuts a slow answer: the client and the
 * stream guards have their own.
 */
export function buildRuntimeFetchOptions(proxyUrl: string | undefined): { fetch: RuntimeFetch } {
  const send = createDispatcherFetch(() => getModelDispatcher(proxyUrl));
  const fetch = stayOnHost(proxyUrl ? send : explainSocksFailures(send));
  return {
    fetch: async (target, init) => {
      const isText = typeof init?.body === 'string';
      const body = isText ? { body: replaceHalfCharacters(String(init.body)) } : {};
      return limitErrorBody(await fetch(target, { ...init, ...body }));
    },
  };
}

/** The variables of the environment are made for all programs, and may name a proxy of another kind. */
function explainSocksFailures(fetch: RuntimeFetch): RuntimeFetch {
  return async (target, init) => {
    try {
      return await fetch(target, init);
    } catch (error) {
      const { protocol } = new URL(target instanceof Request ? target.url : target);
      const { httpProxy, httpsProxy = httpProxy } = readEnvironmentProxies();
      const hasOwnReason = isAbortError(error) || getTransportCode(error) !== undefined;
      // Fails with the explanation.
      if (!hasOwnReason) normalizeProxyUrl(protocol === 'https:' ? httpsProxy : httpProxy);
      throw error;
    }
  };
}

/** The HTTP client is loaded with the first request. */
export function createDispatcherFetch(getDispatcher: () => Promise<Dispatcher>): RuntimeFetch {
  return async (input, init) => {
    const client = await loadHttpClient();
    const dispatcher = await getDispatcher();
    // The client doesn't recognise requests of the platform's own class.
    const target =
      input instanceof Request ? new client.Request(input.url, toClientInit(input)) : input;
    const options = { ...toClientInit(init ?? {}), dispatcher };
    // Its class is the global one by now, which only the types don't know.
    const response: unknown = await client.fetch(target, options);
    return response as Response;
  };
}

/** Both describe the same members; only forms are of a class of their own, and nobody sends any. */
function toClientInit(init: RequestInit | Request): ClientRequestInit {
  return init as ClientRequestInit;
}

/** Model calls without a configured proxy follow the environment's proxy variables. */
export function getModelDispatcher(proxyUrl: string | undefined): Promise<Dispatcher> {
  return proxyUrl ? getOrCreateSharedDispatcher(proxyUrl) : getEnvironmentDispatcher();
}

/** For tool servers over HTTP: the pool of the model calls, if those have a configured proxy. */
export function getOrCreateMcpDispatcher(insecure = isInsecureMode()): Promise<Dispatcher> {
  const proxyUrl = getResolvedProxyUrl();
  return proxyUrl
    ? getOrCreateSharedDispatcher(proxyUrl, insecure)
    : getEnvironmentDispatcher(insecure);
}

/** Hosts in `NO_PROXY` are reached directly here too. */
export function getOrCreateSharedDispatcher(
  proxyUrl: string,
  insecure = isInsecureMode(),
): Promise<Dispatcher> {
  return getOrCreate(proxyUrl, insecure, { httpProxy: proxyUrl, httpsProxy: proxyUrl });
}

function getEnvironmentDispatcher(insecure = isInsecureMode()): Promise<Dispatcher> {
  return getOrCreate('__env_proxy__', insecure, readEnvironmentProxies());
}

function readEnvironmentProxies(): EnvHttpProxyAgent.Options {
  const { env } = process;
  return {
    httpProxy: completeProxyUrl(env['http_proxy'] ?? env['HTTP_PROXY']),
    httpsProxy: completeProxyUrl(env['https_proxy'] ?? env['HTTPS_PROXY']),
  };
}

/** Other programs accept a bare host and port in these variables, the HTTP client doesn't. */
function completeProxyUrl(value: string | undefined): string | undefined {
  if (value && !value.includes('://')) return `http://${value}`;
  // Of this kind it knows only one name. With any other even requests past the proxy would fail.
  return value?.replace(/^socks\w*:/i, 'socks5:');
}

async function getOrCreate(
  name: string,
  insecure: boolean,
  proxies: EnvHttpProxyAgent.Options,
): Promise<Dispatcher> {
  const client = await loadHttpClient();
  // Nothing is awaited from here on, so two first requests can't make two pools.
  const key = insecure ? `${name}#insecure` : name;
  const existing = dispatchers.get(key);
  if (existing) return existing;
  const dispatcher = new client.EnvHttpProxyAgent({
    ...proxies,
    headersTimeout: 0,
    bodyTimeout: 0,
    keepAliveTimeout: 60_000,
    ...(insecure && { connect: UNVERIFIED, requestTls: UNVERIFIED, proxyTls: UNVERIFIED }),
  });
  dispatchers.set(key, dispatcher);
  return dispatcher;
}

const dispatchers = new Map<string, Dispatcher>();

const UNVERIFIED = { rejectUnauthorized: false };

function isInsecureMode(): boolean {
  return process.env['NODE_TLS_REJECT_UNAUTHORIZED'] === '0';
}
