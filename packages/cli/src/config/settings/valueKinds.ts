import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import type { SettingDefinition, SettingsTable } from '../settingsSchema/settingDefinition.ts';
import type { SettingsRecord } from './nestedSettings.ts';

/** What a value should have been; undefined when it is of the kind that the table wants. */
export function findExpectedKind(
  definition: SettingDefinition,
  value: unknown,
): string | undefined {
  const { type, accepts, accepted, options, range } = definition;
  const names = options && `one of ${options.map(option => `"${option.value}"`).join(', ')}`;
  if (accepts) return accepts(value) ? undefined : (accepted ?? names ?? 'what belongs here');
  if (options) return options.some(option => option.value === value) ? undefined : names;
  const kind = KINDS[type];
  if (kind && !kind.fits(value)) return kind.name;
  return range && typeof value === 'number' ? findBrokenRange(range, value) : undefined;
}

function findBrokenRange(
  [least, most = Number.POSITIVE_INFINITY]: NonNullable<SettingDefinition['range']>,
  value: number,
): string | undefined {
  if (value >= least && value <= most) return undefined;
  return Number.isFinite(most)
    ? `a number from ${least} to ${most}`
    : `a number of at least ${least}`;
}

const TEXT: ValueKind = { name: 'a text', fits: value => typeof value === 'string' };
const RECORD: ValueKind = { name: 'an object', fits: isRecord };

const KINDS = {
  boolean: { name: 'true or false', fits: value => typeof value === 'boolean' },
  number: { name: 'a number', fits: value => typeof value === 'number' },
  string: TEXT,
  // Its options say what counts.
  enum: undefined,
  list: { name: 'a list', fits: Array.isArray },
  section: RECORD,
  map: RECORD,
  mixed: undefined,
} satisfies Readonly<Record<SettingDefinition['type'], ValueKind | undefined>>;

interface ValueKind {
  name: string;
  fits: (value: unknown) => boolean;
}

/** Whether an entry may stand in the list or map: one that may not doesn't spoil the others. */
export function isEntry({ type, entries }: SettingDefinition, entry: unknown): boolean {
  const kind = entries ?? (type === 'list' ? 'texts' : undefined);
  return !kind || ENTRY_KINDS[kind].fits(entry);
}

const ENTRY_KINDS = { texts: TEXT, numbers: KINDS.number, records: RECORD };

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
    return value.filter(entry => isEntry(definition, entry));
  }
  if (definition.type === 'map' && isRecord(value)) {
    return Object.fromEntries(
      Object.entries(value).filter(([, entry]) => isEntry(definition, entry)),
    );
  }
  const { properties } = definition;
  return properties && isRecord(value) ? withoutWrongKinds(value, properties) : value;
}
