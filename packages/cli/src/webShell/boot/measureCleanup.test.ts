/*
 * Puts the wrapper around a pair of mock functions, then checks how many calls it takes until the
 * list is cleared and what the wrapped measure is given.
 */
import { expect, test, vi } from 'vitest';
import { installMeasureCleanup } from './measureCleanup.ts';

test('measures of development are cleared now and then, and keep nothing alive', () => {
  const measure = vi.fn((name: string) => name);
  const clearMeasures = vi.fn();
  const timeline = { measure, clearMeasures } as unknown as Performance;
  installMeasureCleanup(timeline);
  const detail = { devtools: true, tree: {} };
  // This makes 16,383 counted calls, one short of the limit. 'b' and 'c' carry no devtools detail
  // and don't count, so 'd' is the one that clears.
  for (let count = 1; count < 16_384; count++) timeline.measure('a', { start: 1, detail });
  timeline.measure('b', { detail: { tree: 1 } });
  timeline.measure('c', 'start', 'end');
  expect(clearMeasures).not.toHaveBeenCalled();
  expect(timeline.measure('d', { start: 1, detail })).toBe('d');
  expect(clearMeasures).toHaveBeenCalledTimes(1);
  expect(measure.mock.calls.slice(-3)).toEqual([
    ['b', { detail: { tree: 1 } }, undefined],
    ['c', 'start', 'end'],
    ['d', { start: 1, detail: null }, undefined],
  ]);
});

test('where there is no list of measures, nothing happens', () => {
  const timeline = {};
  installMeasureCleanup(timeline);
  expect(timeline).toEqual({});
});
