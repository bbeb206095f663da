/*
 * Checks how a variable's text, a setting and a default are weighed against each other for one
 * number and for the whole tuning.
 */
import { expect, test } from 'vitest';
import { resolveCompactionTuning, resolveNumber } from './compactionTuning.ts';

test.each([
  ['007', undefined, 7],
  ['3 ', undefined, 3],
  ['0', 4, 0],
  ['-1', 4, 4],
  ['+5', 4, 4],
  ['5.0', 4, 4],
  ['1e3', undefined, 9],
  [undefined, 2.5, 9],
  [undefined, -1, 9],
])('a count of %j with the setting %j is %i', (text, setting, expected) => {
  // Bounds are checked for each source: '-1' has no plain digits, so 4 counts, while a setting of
  // 2.5 is no integer and leaves 9.
  expect(resolveNumber(text, setting, 9, { integer: true, minInclusive: 0 })).toBe(expected);
});

test('variables win over settings, and a threshold is never 0', () => {
  const env = { TARN_COMPACT_SCREENSHOT_TRIGGER: ' Off', TARN_COMPACT_SCREENSHOT_THRESHOLD: '0' };
  const settings = { enableScreenshotTrigger: true, maxRecentFilesToRetain: 0 };
  expect(resolveCompactionTuning(settings, env)).toEqual({
    maxRecentFiles: 0,
    maxRecentImages: 3,
    enableScreenshotTrigger: false,
    screenshotTriggerThreshold: 20,
    imagePayloadThreshold: 12_000_000,
  });
});
