/*
 * Checks how the limits of a run are read from flags and settings, which values they accept and
 * how a refusal is worded. Most cases go through `check`, where an expected text stands for a part
 * of the error's message and anything else for the exact result. The tables put a flag beside the
 * settings, so that a row can also show which of the two counts.
 */
import { describe, expect, test } from 'vitest';
import type { CliArgs } from './options/parseArguments.ts';
import {
  resolveGoalCheckpointTimeoutSeconds,
  resolveMaxSubagentDepth,
  resolveMaxToolCalls,
  resolveMaxWallTimeSeconds,
  validateGoalTokenBudget,
} from './runLimits.ts';
import type { Settings } from './settingsSchema/settingsSchema.ts';

/** Settings as a person may have written them. */
function model(values: Record<string, unknown>): Settings {
  // The cast lets in values of the wrong type, such as the text "60" for a number.
  return { model: values as Settings['model'] };
}

function check(run: () => unknown, expected: unknown): void {
  if (typeof expected === 'string') expect(run).toThrow(expected);
  else expect(run()).toBe(expected);
}

describe('the time a run may take', () => {
  // " 5M " is trimmed and put in lower case, then gives 5 × 60 = 300. "1.5h" gives 5400, and the
  // setting of 0 beside it is not even checked. "597h" is 2149200 seconds, just over the maximum
  // of 2147483.
  test.each([
    ['90', {}, 90],
    ['90s', {}, 90],
    [' 5M ', {}, 300],
    ['1h30m', {}, 5400],
    ['1.5h', { maxWallTimeSeconds: 0 }, 5400],
    [-1, {}, -1],
    ['0', {}, '--max-wall-time: "0" is below'],
    ['25d', {}, '--max-wall-time: "25d" is not a duration'],
    ['1h30', {}, 'is not a duration'],
    ['', {}, 'is not a duration'],
    ['597h', {}, 'exceeds the maximum supported wall-clock budget (2147483s ≈ 24 days).'],
    [undefined, {}, -1],
    [undefined, { maxWallTimeSeconds: '60' }, -1],
    [undefined, { maxWallTimeSeconds: 1.5 }, 1.5],
    [
      undefined,
      { maxWallTimeSeconds: 0.5 },
      'settings.json: model.maxWallTimeSeconds 0.5 is below',
    ],
    [undefined, { maxWallTimeSeconds: 0 }, 'Use -1 to disable, not 0.'],
    [undefined, { maxWallTimeSeconds: 2_147_484 }, 'exceeds the maximum supported'],
  ])('%s with %o', (maxWallTime, settings, expected) => {
    check(() => resolveMaxWallTimeSeconds({ maxWallTime }, model(settings)), expected);
  });
});

// Here 0 is a limit like any other, while the time of a run refuses it.
test.each([
  [{ maxToolCalls: 0 }, {}, 0],
  [{ maxToolCalls: -2 }, {}, '--max-tool-calls: maxToolCalls must be >= 0'],
  [{}, { maxToolCalls: 2.5 }, 'settings.json: maxToolCalls must be an integer'],
  [{}, { maxToolCalls: 1_000_001 }, 'exceeds the supported ceiling (1000000)'],
  [{}, {}, -1],
])('tool calls: %o with %o', (argv: CliArgs, settings, expected) => {
  check(() => resolveMaxToolCalls(argv, model(settings)), expected);
});

test('subagent depth and goals', () => {
  const depth = (maxSubagentDepth?: number) =>
    resolveMaxSubagentDepth({ maxSubagentDepth }, model({ maxSubagentDepth: 3 }));
  // Without a flag, the 3 from the settings is used.
  expect([depth(1), depth(5), depth()]).toEqual([1, 5, 3]);
  for (const refused of [0, 6, 1.5]) expect(() => depth(refused)).toThrow('between 1 and 5');

  const timeout = (goalCheckpointTimeoutSeconds: unknown) =>
    resolveGoalCheckpointTimeoutSeconds(model({ goalCheckpointTimeoutSeconds }));
  check(() => timeout(3600), 3600);
  check(() => timeout('60'), 'settings.json: model.goalCheckpointTimeoutSeconds must be a finite');
  check(() => timeout(-1), 'must be at least 1');
  check(() => timeout(3601), 'the default stream lifetime cap');

  check(() => validateGoalTokenBudget(-1), -1);
  check(() => validateGoalTokenBudget(0), 'Use -1 to disable, not 0.');
});
