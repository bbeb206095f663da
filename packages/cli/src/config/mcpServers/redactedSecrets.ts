/** Clients with a screen for settings never see a secret, and may send back what they have seen. */
import { redactUrlCredentials } from '@tarn-code/core/utils/network/redactUrl';
import { REDACTED_SECRET, redactArguments } from '../../text/redactedArguments.ts';

export function redactRecord(record: Readonly<Record<string, unknown>>): Record<string, string> {
  return Object.fromEntries(Object.keys(record).map(key => [key, REDACTED_SECRET]));
}

/** The marker itself is never stored: where nothing stood, the key goes. */
export function restoreSecretRecord(
  given: Readonly<Record<string, unknown>>,
  stored: Readonly<Record<string, unknown>> = {},
): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(given).flatMap(([key, value]) => {
      if (value !== REDACTED_SECRET) return [[key, value]];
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

/** Each hidden one is found by what stands before it, since others may have been taken out. */
export function restoreArguments(
  given: readonly string[],
  stored: readonly string[],
  makeError: (message: string) => Error,
): string[] {
  const describe = (shown: readonly string[], index: number) =>
    JSON.stringify(shown.slice(Math.max(index - 1, 0), index + 1));
  const shownBefore = redactArguments(stored);
  const left = new Map(stored.map((argument, index) => [index, argument]));
  return given.map((argument, index) => {
    const wanted = describe(given, index);
    const place = [...left.keys()].find(each => describe(shownBefore, each) === wanted) ?? -1;
    const found = left.get(place);
    left.delete(place);
    if (found !== undefined || !argument.includes(REDACTED_SECRET)) return found ?? argument;
    throw makeError(`Give the argument "${argument}" anew: nothing is known of what was hidden`);
  });
}
