/*
 * Pins the message for an unknown loop type: no detail in brackets, only the setting.
 */
import { expect, test } from 'vitest';
import { formatLoopDetectedMessage } from './loopTexts.ts';

test('a halted run says how to switch its guard off', () => {
  expect(formatLoopDetectedMessage()).toBe(
    'Loop detection halted the run. Set the `model.skipLoopDetection` setting to true to disable.',
  );
});
