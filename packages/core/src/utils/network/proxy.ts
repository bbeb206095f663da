/** Which proxy a request passes. The answer is the same for HTTP and for WebSockets. */
import { CONTAINER_HOST, isThisMachine, toPlainHost } from './addressRanges.ts';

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

/** The proxy that command line and settings name for the whole process. */
export function getResolvedProxyUrl(): string | undefined {
  return resolvedProxyUrl;
}

export function setResolvedProxyUrl(url: string | undefined): void {
  resolvedProxyUrl = url;
}

let resolvedProxyUrl: string | undefined;

/**
 * The proxy on the way to an address, or nothing when the way is direct. A configured proxy counts
 * before those of the environment, and `NO_PROXY` holds for both. Fails for a SOCKS proxy.
 */
export function findProxy(
  address: string | URL,
  configured: string | undefined = resolvedProxyUrl,
): string | undefined {
  const url = new URL(address);
  // A proxy would look for the service on its own machine.
  const isNear = isThisMachine(url.hostname) || url.hostname === CONTAINER_HOST;
  if (isNear || isExcepted(url)) return undefined;
  return configured ?? normalizeProxyUrl(readEnvironmentProxy(isEncrypted(url)));
}

/** Encrypted requests take the proxy of the others when they have none of their own. */
function readEnvironmentProxy(isForEncrypted: boolean): string | undefined {
  const { env } = process;
  const forAll = env['http_proxy'] || env['HTTP_PROXY'];
  return (isForEncrypted && (env['https_proxy'] || env['HTTPS_PROXY'])) || forAll;
}

/** `NO_PROXY=corp.example, .lan, *.test, build.corp:8080, ::1`: a name stands for all hosts below it, too. */
function isExcepted(url: URL): boolean {
  const { env } = process;
  const host = toPlainHost(url.hostname);
  const port = url.port || (isEncrypted(url) ? '443' : '80');
  const exceptions = (env['no_proxy'] ?? env['NO_PROXY'] ?? '').toLowerCase().split(/[\s,]+/);
  return exceptions.some(exception => {
    if (exception === '*' || toPlainHost(exception) === host) return true;
    const [, name = '', exceptedPort = port] = /^(?:\*?\.)?(.+?)(?::(\d+))?$/.exec(exception) ?? [];
    if (name === '' || exceptedPort !== port) return false;
    return host === toPlainHost(name) || host.endsWith(`.${name}`);
  });
}

function isEncrypted({ protocol }: URL): boolean {
  return protocol === 'https:' || protocol === 'wss:';
}
