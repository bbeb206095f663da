/*
 * Pins down how loosely written settings are turned into usable values, mostly as tables of input
 * and result. The cases cover three outcomes: a value is accepted, moved to a default or limit, or
 * refused with an error. The age cases also set an environment variable, which has to be undone
 * between tests.
 */
import { afterEach, expect, test, vi } from 'vitest';
import {
  normalizeConfigOutputFormat,
  normalizeDisabledToolList,
  normalizeGitCoAuthor,
  normalizeMaxSubagentDepth,
  normalizeModelFallbacks,
  resolveCronRecurringMaxAgeDays,
  resolveSensitiveSpanAttributeMaxLength,
  validateMaxSessionTurns,
} from './normalisers.ts';

// Without this, the age variable stubbed by one row would still be set for the tests after it.
afterEach(() => vi.unstubAllEnvs());

test.each([
  [undefined, true, true],
  [false, false, false],
  [{ commit: 'Yes ', pr: 0 }, true, false],
  [{ pr: 'maybe' }, true, false],
  [{ commit: null, pr: 1 }, false, true],
])('co-author setting %o: commit %s, pull request %s', (value, commit, pr) => {
  expect(normalizeGitCoAuthor(value)).toEqual({ commit, pr });
});

test('lists lose blanks and repeats, and fallbacks end at three', () => {
  const list = [' a', 'a', '', 'b', 'c', 'd'];
  expect(normalizeModelFallbacks(list)).toEqual(['a', 'b', 'c']);
  expect(normalizeDisabledToolList([...list, 5])).toEqual(['a', 'b', 'c', 'd']);
  expect(normalizeDisabledToolList('a')).toEqual([]);
});

// An unreadable variable doesn't fall back to a valid setting: 'soon' beside 3 gives the default
// of 7, while a blank one leaves the 3 in force.
test.each([
  [undefined, 3, 3],
  [undefined, 0, Number.POSITIVE_INFINITY],
  [undefined, -1, 7],
  [' ', 3, 3],
  ['2', 3, 2],
  ['soon', 3, 7],
])('age variable %o and setting %o give %i days', (variable, setting, days) => {
  vi.stubEnv('TARN_CODE_CRON_MAX_AGE_DAYS', variable);
  expect(resolveCronRecurringMaxAgeDays(setting)).toBe(days);
});

test('numbers outside their range are refused or moved into it', () => {
  expect(normalizeConfigOutputFormat('JSON')).toBe('text');
  expect([0, 9, 3, undefined].map(normalizeMaxSubagentDepth)).toEqual([1, 5, 3, undefined]);
  expect(validateMaxSessionTurns(-1)).toBe(-1);
  expect(() => validateMaxSessionTurns(0)).toThrow('above 0');
  expect(resolveSensitiveSpanAttributeMaxLength(undefined)).toBe(65_536);
  expect(() => resolveSensitiveSpanAttributeMaxLength(1_048_577)).toThrow(
    'must be a positive integer no greater than 1048576, got 1048577',
  );
});
