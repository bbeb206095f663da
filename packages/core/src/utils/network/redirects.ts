import { RedirectError } from './networkError.ts';

type Send = (url: URL, init: RequestInit) => Promise<Response>;

/**
 * Sends a request, and again to where the answer leads. Keys and whatever else the user sends stay with
 * the server for which they were meant: another one is asked for public documents, and gets no body. The
 * platform itself would take out the usual authorization header alone.
 */
export async function followRedirects(
  send: Send,
  address: URL,
  init: RequestInit,
  maxRedirects = MAX_REDIRECTS,
): Promise<Response> {
  let url = address;
  let request: RequestInit = { ...init, redirect: 'manual' };
  for (let redirects = 0; ; redirects++) {
    const response = await send(url, request);
    const location = REDIRECTS.has(response.status) && response.headers.get('location');
    if (!location || init.redirect === 'manual') return response;
    response.body?.cancel().catch(() => {});
    const next = URL.canParse(location, url) ? new URL(location, url) : undefined;
    if (!next || !isHttp(next)) {
      throw new RedirectError(`${url.host} redirects to an address that can't be followed.`);
    }
    if (init.redirect === 'error') {
      throw new RedirectError(`${url.host} redirects to ${next.origin}, which was not followed.`);
    }
    if (redirects >= maxRedirects) {
      throw new RedirectError(`${url.host} redirects more than ${maxRedirects} times.`);
    }
    if (url.protocol === 'https:' && next.protocol !== 'https:') {
      throw new RedirectError(`${url.host} redirects to ${next.origin}, which is not encrypted.`);
    }
    if (response.status === 303) request = { ...request, method: 'GET', body: null };
    if (!isSameServer(url, next)) request = withoutCredentials(request, url, next);
    url = next;
  }
}

const MAX_REDIRECTS = 5;
const REDIRECTS: ReadonlySet<number> = new Set([301, 302, 303, 307, 308]);

function isHttp({ protocol }: URL): boolean {
  return protocol === 'http:' || protocol === 'https:';
}

/** Many servers send those who come without encryption to their encrypted side. */
function isSameServer(from: URL, to: URL): boolean {
  const isUpgrade = from.protocol === 'http:' && to.protocol === 'https:' && to.port === '';
  return from.origin === to.origin || (from.hostname === to.hostname && isUpgrade);
}

/** Keys travel under many names, so only what is known to be harmless goes to another server. */
function withoutCredentials(request: RequestInit, from: URL, to: URL): RequestInit {
  if (!/^(?:GET|HEAD)$/i.test(request.method ?? 'GET')) {
    throw new RedirectError(
      `${from.host} redirects to ${to.origin}. Neither your key nor the request is sent there. If that is the right server, set its address instead.`,
    );
  }
  const headers = [...new Headers(request.headers)];
  return { ...request, headers: headers.filter(([name]) => HARMLESS_HEADERS.has(name)) };
}

const HARMLESS_HEADERS: ReadonlySet<string> = new Set(['accept', 'accept-language', 'user-agent']);
