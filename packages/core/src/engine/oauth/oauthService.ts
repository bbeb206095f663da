/** The requests to the maker's OAuth service. Nothing here logs: all of it is secret. */
import { getOAuthService } from '../../models/serviceHosts.ts';
import { boundedFetch, expectResponse } from '../../utils/network/boundedFetch.ts';
import { type OAuthCredentials, validateCredentials } from './oauthCredentials.ts';

export interface OAuthAnswer {
  status: number;
  ok: boolean;
  body: Readonly<Record<string, unknown>>;
}

/**
 * An HTTP error status is returned with ok false and not thrown, because callers read the error
 * code from the body.
 */
export async function postOAuthForm(
  endpoint: 'deviceUrl' | 'tokenUrl',
  fields: Record<string, string>,
  signal?: AbortSignal,
): Promise<OAuthAnswer> {
  const service = getOAuthService();
  const answer = await boundedFetch(service[endpoint], {
    method: 'POST',
    headers: { accept: 'application/json', 'content-type': 'application/x-www-form-urlencoded' },
    body: new URLSearchParams({ client_id: service.clientId, ...fields }).toString(),
    timeoutMs: REQUEST_LIMIT_MS,
    maxBytes: MAX_ANSWER_BYTES,
    signal,
  });
  const { status, ok, body } = expectResponse(answer);
  return { status, ok, body: parseBody(body.toString()) };
}

const REQUEST_LIMIT_MS = 30_000;
const MAX_ANSWER_BYTES = 1024 * 1024;

/**
 * Text that isn't JSON, or a bare value such as 5, becomes an empty object, so callers simply find
 * the members missing.
 */
function parseBody(text: string): OAuthAnswer['body'] {
  try {
    const body: unknown = JSON.parse(text);
    return typeof body === 'object' && body !== null ? { ...body } : {};
  } catch {
    return {};
  }
}

/** The service tells how many seconds a token lasts, and may leave out what has not changed. */
export function toCredentials(
  { expires_in: seconds, ...answer }: OAuthAnswer['body'],
  previous?: OAuthCredentials,
): OAuthCredentials {
  // An expires_in of 7200 gives 7,200,000 ms; a missing, zero or unreadable one gives the default
  // of an hour.
  const lifeMs = Number(seconds) > 0 ? Number(seconds) * 1000 : DEFAULT_TOKEN_LIFE_MS;
  // Later members win: the answer replaces previous values, and expiry_date is computed anew. A
  // first answer without a refresh token has nothing to fall back on, and validation throws.
  return validateCredentials({
    token_type: 'Bearer',
    ...previous,
    ...answer,
    expiry_date: Date.now() + lifeMs,
  });
}

const DEFAULT_TOKEN_LIFE_MS = 3_600_000;

/**
 * An empty string counts as missing, so that a fallback with ?? takes effect.
 */
export function readText(value: unknown): string | undefined {
  return typeof value === 'string' && value ? value : undefined;
}
