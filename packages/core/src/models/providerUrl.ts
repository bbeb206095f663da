/**
 * Removes user name and password from a provider's base URL before it is shown or sent on.
 * The rest stays exactly as written, also when the text is no valid URL.
 */
export function sanitizeProviderBaseUrl(baseUrl: string): string {
  const scheme = SCHEME.exec(baseUrl)?.[0];
  if (scheme === undefined) return baseUrl;
  const start = scheme.length;
  const rest = baseUrl.slice(start).search(/[/?#]/);
  const end = rest === -1 ? baseUrl.length : start + rest;
  const at = baseUrl.lastIndexOf('@', end - 1);
  const withoutUserInfo = (lastAt: number) => scheme + baseUrl.slice(lastAt + 1);

  if (!URL.canParse(baseUrl)) {
    if (at >= start) return withoutUserInfo(at);
    const lastAt = baseUrl.lastIndexOf('@');
    return lastAt > end && hasPasswordCutBySlash(baseUrl, start, end)
      ? withoutUserInfo(lastAt)
      : baseUrl;
  }
  const url = new URL(baseUrl);
  if (url.username === '' && url.password === '') return baseUrl;
  if (at >= start) return withoutUserInfo(at);
  // The parser forgives what the text rules don't see, such as a third slash before the user name.
  url.username = '';
  url.password = '';
  return url.href;
}

/** The endpoint of an image service, which gets a key: HTTPS only, and nothing hidden in the URL. */
export function normalizeImageGenerationBaseUrl(baseUrl: string | undefined): string | undefined {
  const text = baseUrl?.trim();
  if (!text || !URL.canParse(text)) return undefined;
  const url = new URL(text);
  const isPlain = !url.username && !url.password && !url.search && !url.hash;
  return url.protocol === 'https:' && isPlain ? url.href.replace(/(?<!\/)\/+$/, '') : undefined;
}

/** Two addresses of one endpoint become the same text. */
export function normalizeEndpoint(url: string): string {
  if (!URL.canParse(url)) return url;
  const { origin, pathname } = new URL(url);
  return origin + pathname.replace(/(?<!\/)\/+$/, '');
}

const SCHEME = /^[a-z][a-z0-9+.-]*:\/\//i;

/** A password that holds a slash ends the authority early: what follows the colon is then no port. */
function hasPasswordCutBySlash(text: string, start: number, end: number): boolean {
  const colon = text.indexOf(':', start);
  return colon !== -1 && colon < end && !/^\d+$/.test(text.slice(colon + 1, end));
}
