/*
 * Compares the schema with the table of actions: it gives one setting at a time another value,
 * picks those that alter the result of readPlainParameters, and demands for each an action or the
 * mark that it needs a restart.
 */
import { isDeepStrictEqual } from 'node:util';
import { expect, test } from 'vitest';
import { readPlainParameters } from '../settingsParameters.ts';
import type { SettingDefinition } from '../settingsSchema/settingDefinition.ts';
import { getFlattenedSchema, type Settings } from '../settingsSchema/settingsSchema.ts';
import { findSettingsActions } from './settingsActions.ts';

/** Some value of each kind that is not the default. */
function getOtherValues({ type, default: byDefault, options = [] }: SettingDefinition): unknown[] {
  if (type === 'boolean') return [true, false];
  if (type === 'number') return [Number(byDefault ?? 0) + 1];
  if (type === 'enum') return options.map(({ value }) => value);
  if (type === 'list') return [['other']];
  return type === 'map' ? [{ other: {} }] : ['other'];
}

function nest(key: string, value: unknown): Settings {
  // The last name is wrapped first, so "a.b" with the value 1 becomes { a: { b: 1 } }.
  return key.split('.').reduceRight((inner, name) => ({ [name]: inner }), value as Settings);
}

// What the session keeps would otherwise stay as it was, although the guide says that it counts at once.
test('a running session follows each setting that it keeps, or the setting needs a restart', () => {
  const usual = readPlainParameters({});
  const keys = Object.entries(getFlattenedSchema()).filter(([, each]) => each.type !== 'section');
  const kept = keys.filter(([key, definition]) =>
    getOtherValues(definition).some(
      value => !isDeepStrictEqual(readPlainParameters(nest(key, value)), usual),
    ),
  );
  // With nothing in this list the check below would pass without having looked at a single
  // setting.
  expect(kept.length).toBeGreaterThan(30);
  // A kept setting without either would change in the file while the session goes on with its old
  // value.
  const forgotten = kept.filter(
    ([key, each]) => !each.requiresRestart && findSettingsActions([key]).length === 0,
  );
  expect(forgotten.map(([key]) => key)).toEqual([]);
});
