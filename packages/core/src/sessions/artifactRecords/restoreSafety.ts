/** Whether something of a stored artifact could be a secret, and must not come back with its session. */
import { findSecret } from '../../utils/text/secretPatterns.ts';
import { type ArtifactMetadata, isReservedWorkspaceMetadataKey } from './payloads.ts';

export function hasRestoreUnsafeMetadata(metadata: ArtifactMetadata): boolean {
  return Object.entries(metadata).some(([key, value]) => {
    if (key === '' || isSecretLikeText(key)) return true;
    if (typeof value === 'number') return !Number.isFinite(value);
    return typeof value === 'string' && !isReservedWorkspaceMetadataKey(key) && isSecret(value);
  });
}

export function hasRestoreUnsafeUrl(text: string): boolean {
  if (!URL.canParse(text)) return true;
  const url = new URL(text);
  if (url.protocol !== 'http:' && url.protocol !== 'https:') return true;
  return url.username !== '' || url.password !== '' || hasSecretLikeUrlComponent(url);
}

export function hasSecretLikeUrlComponent(url: URL): boolean {
  if (hasSecretParameter(url.searchParams)) return true;
  const segments = url.pathname.split('/').filter(Boolean);
  if (segments.some(segment => isSecret(decode(segment) ?? segment))) return true;
  return hasSecretLikeUrlFragment(url.hash.slice(1));
}

export function hasSecretLikeUrlFragment(fragment: string): boolean {
  if (fragment === '') return false;
  return [fragment, decode(fragment) ?? ''].some(
    text => isSecret(text) || hasSecretParameter(new URLSearchParams(text)),
  );
}

function hasSecretParameter(parameters: URLSearchParams): boolean {
  // A name alone holds nothing: it may be the heading of a page about tokens.
  return [...parameters].some(
    ([name, value]) =>
      isSecret(name) || isSecret(value) || (value !== '' && isSecretLikeText(name)),
  );
}

/** Also a name under which secrets are kept. */
function isSecretLikeText(text: string): boolean {
  return SECRET_NAME.test(text) || isSecret(text);
}

// At the end of the name, so that counts and limits of tokens are none.
const SECRET_NAME =
  /(?:(?:api|access|private|session)[_-]?key|token|secret|passw(?:or)?d|credentials?|signature|authorization)(?:[_-]?(?:id|v?\d+))?$|^(?:x-.*-)?(?:sig|auth|key|code)$/i;

function isSecret(text: string): boolean {
  return findSecret(text) !== undefined;
}

function decode(text: string): string | undefined {
  try {
    return decodeURIComponent(text);
  } catch {
    return undefined;
  }
}
