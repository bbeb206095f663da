import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import type { SettingDefinition, SettingsTable } from '../settingsSchema/settingDefinition.ts';
import type { SettingsRecord } from './nestedSettings.ts';

/** What a value should have been; undefined when it is of the kind that the table wants. */
export function findExpectedKind(
  { type, accepts }: SettingDefinition,
  value: unknown,
): string | undefined {
  if (accepts) return accepts(value) ? undefined : 'what belongs here';
  const kind = KINDS[type];
  return !kind || kind.fits(value) ? undefined : kind.name;
}

const TEXT: ValueKind = { name: 'a text', fits: value => typeof value === 'string' };
const RECORD: ValueKind = { name: 'an object', fits: isRecord };

const KINDS: Readonly<Record<SettingDefinition['type'], ValueKind | undefined>> = {
  boolean: { name: 'true or false', fits: value => typeof value === 'boolean' },
  number: { name: 'a number', fits: value => typeof value === 'number' },
  string: TEXT,
  // A word that is none of the options is for the reader to judge.
  enum: TEXT,
  list: { name: 'a list', fits: Array.isArray },
  section: RECORD,
  map: RECORD,
  mixed: undefined,
};

interface ValueKind {
  name: string;
  fits: (value: unknown) => boolean;
}

/** Whether an entry may stand in the list: one that may not doesn't spoil the others. */
export function isListEntry({ entries = 'texts' }: SettingDefinition, entry: unknown): boolean {
  return entries === 'texts' ? TEXT.fits(entry) : RECORD.fits(entry);
}

/**
 * The settings without the values that the program could not read. Taken over, a `permissions: null`
 * would wipe out the rules of every lower scope.
 */
export function withoutWrongKinds(record: SettingsRecord, table: SettingsTable): SettingsRecord {
  const kept: Array<[string, unknown]> = [];
  for (const [key, value] of Object.entries(record)) {
    const definition = Object.hasOwn(table, key) ? table[key] : undefined;
    if (value !== undefined && definition && findExpectedKind(definition, value)) continue;
    kept.push([key, definition ? withoutWrongParts(definition, value) : value]);
  }
  return Object.fromEntries(kept);
}

function withoutWrongParts(definition: SettingDefinition, value: unknown): unknown {
  if (definition.type === 'list' && Array.isArray(value)) {
    return value.filter(entry => isListEntry(definition, entry));
  }
  const { properties } = definition;
  return properties && isRecord(value) ? withoutWrongKinds(value, properties) : value;
}
