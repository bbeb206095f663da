/** The requests to the maker's OAuth service. Nothing here logs: all of it is secret. */
import { getOAuthService } from '../../models/serviceHosts.ts';
import { getResolvedProxyUrl } from '../../utils/network/proxy.ts';
import { buildRuntimeFetchOptions } from '../transport/dispatchers.ts';
import { type OAuthCredentials, validateCredentials } from './oauthCredentials.ts';

export interface OAuthAnswer {
  status: number;
  ok: boolean;
  body: Readonly<Record<string, unknown>>;
}

export async function postOAuthForm(
  endpoint: 'deviceUrl' | 'tokenUrl',
  fields: Record<string, string>,
  signal?: AbortSignal,
): Promise<OAuthAnswer> {
  const service = getOAuthService();
  const { fetch } = buildRuntimeFetchOptions(getResolvedProxyUrl());
  const limit = AbortSignal.timeout(REQUEST_LIMIT_MS);
  const response = await fetch(service[endpoint], {
    method: 'POST',
    headers: { accept: 'application/json', 'content-type': 'application/x-www-form-urlencoded' },
    body: new URLSearchParams({ client_id: service.clientId, ...fields }).toString(),
    signal: signal ? AbortSignal.any([signal, limit]) : limit,
  });
  return { status: response.status, ok: response.ok, body: parseBody(await response.text()) };
}

const REQUEST_LIMIT_MS = 30_000;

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
  const lifeMs = Number(seconds) > 0 ? Number(seconds) * 1000 : DEFAULT_TOKEN_LIFE_MS;
  return validateCredentials({
    token_type: 'Bearer',
    ...previous,
    ...answer,
    expiry_date: Date.now() + lifeMs,
  });
}

const DEFAULT_TOKEN_LIFE_MS = 3_600_000;

export function readText(value: unknown): string | undefined {
  return typeof value === 'string' && value ? value : undefined;
}
