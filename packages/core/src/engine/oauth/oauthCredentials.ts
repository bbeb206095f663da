import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Storage } from '../../config/storage/storage.ts';
import { rememberUsedKeys } from '../../secrets/usedKeys.ts';

/** The tokens of the maker's sign-in, as the file holds them. */
export interface OAuthCredentials {
  access_token: string;
  refresh_token: string;
  token_type: string;
  /** Milliseconds since 1970. */
  expiry_date: number;
  [member: string]: unknown;
}

export function getOAuthCredentialsPath(): string {
  return join(Storage.getGlobalTarnDir(), 'oauth-credentials.json');
}

/** What the file holds now; nothing when it can't be used. */
export async function readStoredCredentials(): Promise<OAuthCredentials | undefined> {
  try {
    return validateCredentials(JSON.parse(await readFile(getOAuthCredentialsPath(), 'utf8')));
  } catch {
    return undefined;
  }
}

export function validateCredentials(value: unknown): OAuthCredentials {
  assertCredentials(value);
  return value;
}

function assertCredentials(value: unknown): asserts value is OAuthCredentials {
  if (typeof value !== 'object' || value === null) throw new Error('Invalid credentials format');
  const members = new Map<string, unknown>(Object.entries(value));
  for (const name of ['access_token', 'refresh_token', 'token_type']) {
    const text = members.get(name);
    if (typeof text !== 'string' || !text) throw new Error(`Invalid credentials: missing ${name}`);
    rememberUsedKeys(text);
  }
  const expiry = members.get('expiry_date');
  if (typeof expiry !== 'number' || !expiry) {
    throw new Error('Invalid credentials: missing expiry_date');
  }
}

/** A token that runs out on the way to the service is of no use. */
export function isTokenValid({ expiry_date: expiry }: OAuthCredentials): boolean {
  return Date.now() < expiry - EXPIRY_MARGIN_MS;
}

const EXPIRY_MARGIN_MS = 60_000;

/** The user is not signed in, or the service has ended the sign-in. */
export class SignInRequiredError extends Error {
  override name = 'SignInRequiredError';
  readonly code = 'SIGN_IN_REQUIRED';

  constructor(options?: ErrorOptions) {
    super(
      'You are not signed in, or your sign-in has ended. Please sign in again with /auth.',
      options,
    );
  }
}
