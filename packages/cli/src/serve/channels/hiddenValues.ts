/** Settings of a channel may hold keys in their depth, such as `webhooks.sources.<name>.secret`. */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { isSensitiveKey } from '../../daemonClient/events/redaction.ts';

/** What a client gets in the place of a key. Sent back, it means the stored one. */
export const HIDDEN_VALUE = '[stored on the machine]';

export function hideSensitiveValues(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(hideSensitiveValues);
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [
      key,
      isSensitiveKey(key) ? HIDDEN_VALUE : hideSensitiveValues(member),
    ]),
  );
}

/** The keys themselves, as they are written. */
export function listSensitiveValues(value: unknown, isSensitive = false): string[] {
  if (typeof value === 'string') return isSensitive ? [value] : [];
  if (typeof value !== 'object' || value === null) return [];
  return Object.entries(value).flatMap(([key, member]) =>
    listSensitiveValues(member, isSensitive || isSensitiveKey(key)),
  );
}

/** Where nothing is stored, the marker stays, and is refused as a change. */
export function restoreHiddenValues(given: unknown, stored: unknown): unknown {
  if (given === HIDDEN_VALUE) return stored === undefined ? given : stored;
  if (Array.isArray(given)) {
    const known = Array.isArray(stored) ? stored : [];
    return given.map((each, index) => restoreHiddenValues(each, known[index]));
  }
  if (!isRecord(given)) return given;
  return Object.fromEntries(
    Object.entries(given).map(([key, member]) => {
      const known = isRecord(stored) && Object.hasOwn(stored, key) ? stored[key] : undefined;
      return [key, restoreHiddenValues(member, known)];
    }),
  );
}
