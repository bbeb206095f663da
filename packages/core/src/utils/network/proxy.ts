/** The proxy of the command line or the settings; both may be written as a bare host and port. */
export function resolveProxyUrl(
  commandLineValue: string | undefined,
  settingsValue: string | undefined,
): string | undefined {
  return normalizeProxyUrl(commandLineValue) ?? normalizeProxyUrl(settingsValue);
}

export function normalizeProxyUrl(value: string | undefined): string | undefined {
  const url = value?.trim();
  if (!url) return undefined;
  if (/^socks[a-z0-9]*:\/\//i.test(url)) throw new Error(SOCKS_MESSAGE);
  return /^https?:\/\//i.test(url) ? url : `http://${url}`;
}

const SOCKS_MESSAGE =
  'SOCKS proxy is not supported. The HTTP client supports only HTTP and HTTPS proxies. Please use an HTTP/HTTPS proxy instead, or set up a SOCKS-to-HTTP proxy converter. See https://github.com/nodejs/undici/issues/2224';

/**
 * Sends every request of the process that names no dispatcher of its own through the configured
 * proxy. Hosts in `NO_PROXY` are still reached directly.
 */
export async function resolveProxy(
  commandLineValue: string | undefined,
  settingsValue: string | undefined,
): Promise<string | undefined> {
  const url = resolveProxyUrl(commandLineValue, settingsValue);
  resolvedProxyUrl = url;
  if (url) {
    const { EnvHttpProxyAgent, setGlobalDispatcher } = await loadHttpClient();
    setGlobalDispatcher(new EnvHttpProxyAgent({ httpProxy: url, httpsProxy: url }));
  }
  return url;
}

/** What `resolveProxy` found, for those who make dispatchers of their own. */
export function getResolvedProxyUrl(): string | undefined {
  return resolvedProxyUrl;
}

let resolvedProxyUrl: string | undefined;

/**
 * Takes over a hundred milliseconds to load, so no file imports it at start-up. Its classes become
 * the global ones: else the first library that makes a header would load the copy inside of Node.js
 * too.
 */
export async function loadHttpClient(): Promise<typeof import('undici')> {
  if (isClientPrepared) return import('undici');
  isClientPrepared = true;
  const client = await import('undici');
  const { fetch, FormData, Headers, Request, Response } = client;
  Object.assign(globalThis, { fetch, FormData, Headers, Request, Response });
  return client;
}

let isClientPrepared = false;
