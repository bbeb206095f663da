/** What clients may write into the entry of a channel: the fields of its form, and nothing else. */
import { isDeepStrictEqual } from 'node:util';
import type { ManagementField } from '@tarn-code/channel-base/channelPlugin';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { ChannelWorkerControlError } from './channelErrors.ts';
import { RESERVED_KEYS } from './secretUpdates.ts';

type Entry = Readonly<Record<string, unknown>>;

/** Fails with the first problem. What was written by hand passes as long as it stays as it is. */
export function assertManagedConfig(
  entry: Entry,
  previous: Entry,
  fields: readonly ManagementField[],
): void {
  for (const [key, value] of Object.entries(entry)) {
    // The type belongs to no form field by necessity; without this line, a new type could be
    // refused as an unknown field.
    if (key === 'type') continue;
    const field = fields.find(each => each.key === key);
    // A known field keeps even a value of the wrong kind while it is unchanged. The check for an
    // own key keeps inherited names such as "toString" from counting as stored.
    const isKept = Object.hasOwn(previous, key) && isDeepStrictEqual(value, previous[key]);
    if (!field) assertPreservedUnknownField(key, value, previous);
    else if (!isKept) assertFieldValue(field, value);
  }
  // Runs over kept values too, and finds what the loop can't see: a field that is absent from the
  // entry.
  assertRequiredFields(fields, entry);
}

export function assertPreservedUnknownField(path: string, value: unknown, previous: Entry): void {
  // Both checks for reserved keys come before the comparison, so such a key is refused even if it
  // is already stored.
  if (RESERVED_KEYS.has(path)) throw invalid(`Channel field "${path}" is not manageable.`);
  if (hasReservedKey(value)) throw invalid(`Channel field "${path}" cannot use a reserved key.`);
  if (Object.hasOwn(previous, path) && isDeepStrictEqual(value, previous[path])) return;
  throw invalid(`Channel field "${path}" is not manageable.`);
}

function assertFieldValue(
  { key, kind, options = [], fields = [] }: ManagementField,
  value: unknown,
) {
  const expect = (isValid: boolean, rule: string) => {
    if (!isValid) throw invalid(`Channel field "${key}" ${rule}`);
  };
  switch (kind) {
    case 'boolean':
      return expect(typeof value === 'boolean', 'must be true or false.');
    case 'enum': {
      const known = options.map(option => option.value);
      // Compared as text, so the number 1 fits the option "1".
      return expect(known.includes(String(value)), `must be one of ${known.join(', ')}.`);
    }
    case 'record':
      return assertStringRecord(
        key,
        value,
        fields.map(field => field.key),
      );
    default:
      expect(typeof value === 'string', 'must be a string.');
  }
}

/**
 * Members may be left out, but not added. Without listed fields, only an empty object passes.
 */
function assertStringRecord(key: string, value: unknown, allowed: readonly string[]): void {
  if (!isRecord(value)) throw invalid(`Channel field "${key}" must be an object.`);
  for (const [name, member] of Object.entries(value)) {
    if (allowed.includes(name) && typeof member === 'string') continue;
    throw invalid(`Channel field "${key}.${name}" is invalid.`);
  }
}

/**
 * Undefined, null and empty text count as missing; false and 0 don't. A field with a default may
 * be left out, since the default stands in.
 */
function assertRequiredFields(fields: readonly ManagementField[], values: Entry): void {
  const missing = fields.find(
    ({ key, required, default: fallback }) =>
      required &&
      fallback === undefined &&
      [undefined, null, ''].some(each => values[key] === each),
  );
  if (missing) throw invalid(`Channel field "${missing.key}" is required.`);
}

/**
 * Goes down through arrays and objects. Object.entries gives own keys only, so the inherited
 * "constructor" of a plain object doesn't count.
 */
function hasReservedKey(value: unknown): boolean {
  if (Array.isArray(value)) return value.some(hasReservedKey);
  if (!isRecord(value)) return false;
  return Object.entries(value).some(
    ([key, member]) => RESERVED_KEYS.has(key) || hasReservedKey(member),
  );
}

function invalid(message: string): ChannelWorkerControlError {
  return new ChannelWorkerControlError('channel_settings_invalid', message);
}
