/** A link that can be followed: without keys, and to a place that a browser only shows. */
export function sanitizeUrl(text: string): string {
  const url = parseUrl(text);
  if (!url || !['http:', 'https:', 'mailto:'].includes(url.protocol)) return '#';
  url.username = '';
  url.password = '';
  const secret = [...new Set(url.searchParams.keys())].filter(isSecretParameter);
  // Deleting one writes all others anew, so it is done only where it has to be.
  for (const name of secret) url.searchParams.delete(name);
  url.hash = '';
  return url.href;
}

/**
 * A picture that can be shown without asking anybody. The address of one on a server can carry what the model has
 * read to a stranger, so such a picture is shown as a link.
 */
export function ensureSafeImageUrl(text: string): string {
  const url = parseUrl(text);
  return url?.protocol === 'data:' && /^image\//i.test(url.pathname) ? text : '#';
}

function parseUrl(text: string): URL | undefined {
  try {
    return new URL(text);
  } catch {
    return undefined;
  }
}

function isSecretParameter(name: string): boolean {
  return SECRET_PREFIX.test(name) || SHARED_ACCESS_PARAMETER.test(name);
}

const SECRET_PREFIX =
  /^(?:token|key|auth|signature|sig|access|secret|bearer|credential|session|api[_-]?key|x-amz-|x-goog-|aws|google|expires)/i;
/** Of Azure's signed addresses. */
const SHARED_ACCESS_PARAMETER =
  /^(?:sv|se|sr|sp|st|spr|sip|ss|srt|sig|skoid|sktid|skt|ske|sks|skv)$/i;
