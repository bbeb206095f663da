/*
 * Runs parseEditCommit over a table of entered texts: numbers, the output language and plain
 * strings.
 */
import { expect, test } from 'vitest';
import { parseEditCommit } from './settingsList.ts';

test.each([
  ['model.limit', 'number', ' 12 ', 12],
  ['model.limit', 'number', '', null],
  ['model.limit', 'number', 'twelve', null],
  // Stored, it would come back as nothing.
  ['model.limit', 'number', '1e999', null],
  ['general.outputLanguage', 'string', ' de ', 'de'],
  ['general.outputLanguage', 'string', '', 'auto'],
  ['ui.theme', 'string', ' x ', ' x '],
] as const)('%s, a %s: "%s" is stored as %j', (key, type, text, value) => {
  // toBe is strict, so 12 must come back as a number, not as "12".
  expect(parseEditCommit(key, type, text)).toBe(value);
});
