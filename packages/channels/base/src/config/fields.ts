/*
 * Reads single fields of a raw settings entry and checks their types. The parsers share one
 * convention: a missing or null field is no error and gives undefined, or an empty list for ids,
 * so callers can add defaults with `??`. A value of the wrong kind ends in failField, which names
 * the channel and the field.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { type EnvResolution, resolveConfigEnvVar } from './envReferences.ts';

/** As it stands in the settings. */
export type RawEntry = Readonly<Record<string, unknown>>;

/**
 * Returns never, so it can stand after `??` or in a `return` without widening the caller's type.
 */
export function failField(channel: string, path: string, rule: string): never {
  throw new Error(`Channel "${channel}" field "${path}" ${rule}`);
}

/** Missing, null and empty are the same. */
export function resolveOptionalStringField(
  channel: string,
  raw: RawEntry,
  field: string,
  mode: EnvResolution = 'strict',
): string | undefined {
  const value = raw[field];
  // Empty is tested before the type and before references, so "" never reaches
  // resolveConfigEnvVar.
  if (value === undefined || value === null || value === '') return undefined;
  if (typeof value !== 'string') return failField(channel, field, 'must be a string.');
  return resolveConfigEnvVar(value, mode);
}

/** The listed texts of an inner object, as they are written. */
export function parseObjectStringFields(
  channel: string,
  raw: RawEntry,
  key: string,
  fields: readonly string[],
): Record<string, string> | undefined {
  const value = raw[key];
  if (value === undefined || value === null) return undefined;
  if (!isRecord(value)) return failField(channel, key, 'must be an object.');
  // An empty list from the callback drops the field, a list with one pair keeps it. Keys of the
  // object that aren't in `fields` are ignored.
  const found = fields.flatMap(field => {
    const text = value[field];
    if (text === undefined || text === null || text === '') return [];
    if (typeof text !== 'string') return failField(channel, `${key}.${field}`, 'must be a string.');
    return [[field, text] as const];
  });
  // An object without any usable field counts as if it weren't there.
  return found.length > 0 ? Object.fromEntries(found) : undefined;
}

export function parseChoice<Value extends string>(
  channel: string,
  raw: RawEntry,
  field: string,
  choices: readonly Value[],
): Value | undefined {
  const value = raw[field];
  if (value === undefined || value === null) return undefined;
  // The comparison is exact, so other capitals fail, and so does "" unless it is a choice.
  const found = choices.find(choice => choice === value);
  return found ?? failField(channel, field, `must be one of: ${choices.join(', ')}.`);
}

export function parseBoolean(channel: string, raw: RawEntry, field: string): boolean | undefined {
  const value = raw[field];
  if (value === undefined || value === null) return undefined;
  return typeof value === 'boolean' ? value : failField(channel, field, 'must be true or false.');
}

/** People write the numbers that platforms use as ids without quotes. */
export function parseIds(channel: string, raw: RawEntry, field: string): string[] {
  const value = raw[field];
  if (value === undefined || value === null) return [];
  if (!Array.isArray(value)) return failField(channel, field, 'must be a list of ids.');
  return value.map(id => {
    if (typeof id === 'string') return id;
    // Beyond the safe range a number may already have lost digits when it was read, and would name
    // somebody else. Such ids need quotes; 12345 becomes "12345". One bad id fails the whole list.
    if (Number.isSafeInteger(id)) return String(id);
    return failField(channel, field, 'must be a list of ids.');
  });
}
