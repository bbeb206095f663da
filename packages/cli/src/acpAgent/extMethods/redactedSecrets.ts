/** Clients with a screen for settings never see a secret, and may send back what they have seen. */
import { redactUrlCredentials } from '@tarn-code/core/utils/network/redactUrl';

export const REDACTED_MCP_SECRET = '[redacted]';

export function redactRecord(record: Readonly<Record<string, unknown>>): Record<string, string> {
  return Object.fromEntries(Object.keys(record).map(key => [key, REDACTED_MCP_SECRET]));
}

/** The marker itself is never stored: where nothing stood, the key goes. */
export function restoreSecretRecord(
  given: Readonly<Record<string, unknown>>,
  stored: Readonly<Record<string, unknown>> = {},
): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(given).flatMap(([key, value]) => {
      if (value !== REDACTED_MCP_SECRET) return [[key, value]];
      return Object.hasOwn(stored, key) ? [[key, stored[key]]] : [];
    }),
  );
}

/** An address may hold a password or a key. One that comes back as it was shown stays. */
export function restoreAddress(given: string, stored: unknown): string {
  return typeof stored === 'string' && redactUrlCredentials(stored) === given ? stored : given;
}

/** A secret was given for one place, and no other may learn of it. */
export function isSameOrigin(given: unknown, stored: unknown): boolean {
  const [one, other] = [given, stored].map(address =>
    typeof address === 'string' && URL.canParse(address) ? new URL(address).origin : undefined,
  );
  return one !== undefined && one === other;
}
