/*
 * Checks how the answers of several hooks to one event become a single one. The table feeds lists
 * of outputs straight to `mergeOutputs`, while the last test goes through `aggregateResults` to
 * cover blocking, failures, durations and `StopFailure`. Two small builders fill in whatever a
 * case doesn't care about, so a row shows just the fields that matter to it.
 */
import { expect, test } from 'vitest';
import { aggregateResults, mergeOutputs } from './hookAggregator.ts';
import type { HookEventName, HookExecutionResult, HookOutput } from './hookTypes.ts';

const result = (fields: Partial<HookExecutionResult>): HookExecutionResult => ({
  hookConfig: { type: 'command', command: 'guard' },
  eventName: 'PreToolUse',
  success: true,
  duration: 5,
  ...fields,
});
const context = (additionalContext: string, more: object = {}): HookOutput => ({
  hookSpecificOutput: { additionalContext, ...more },
});

// Each row has two or more outputs, because a single one skips the merging; an empty `{}` counts
// as an output too.
test.each<[HookEventName, HookOutput[], object]>([
  [
    'PreToolUse',
    [
      { decision: 'deny', reason: 'one' },
      { decision: 'allow', reason: 'fine' },
      { decision: 'block', reason: 'two' },
    ],
    { decision: 'block', reason: 'one\ntwo' },
  ],
  [
    'PreToolUse',
    [
      { hookSpecificOutput: { permissionDecision: 'deny', permissionDecisionReason: 'no' } },
      { hookSpecificOutput: { permissionDecision: 'allow', updatedInput: { a: 1 } } },
    ],
    { decision: 'deny', reason: 'no', hookSpecificOutput: { updatedInput: { a: 1 } } },
  ],
  [
    'PostToolUse',
    [context('a', { artifacts: [{ title: '1' }] }), context('b', { artifacts: [{ title: '2' }] })],
    {
      hookSpecificOutput: {
        additionalContext: 'a\nb',
        artifacts: [{ title: '1' }, { title: '2' }],
      },
    },
  ],
  ['Stop', [{ continue: false, stopReason: 'enough' }, { continue: true }], { continue: false }],
  [
    'Stop',
    [{ decision: 'block', stopReason: 'Goal: green.', reason: 'Two tests fail.' }, {}],
    { decision: 'block', reason: 'Goal: green.\nTwo tests fail.' },
  ],
  [
    'PermissionRequest',
    [{ decision: 'allow' }, { decision: 'deny', reason: 'no' }, {}],
    { decision: 'deny', reason: 'no' },
  ],
  [
    'SessionStart',
    [context('first', { kept: 1 }), { systemMessage: 'hi' }, context('second')],
    { systemMessage: 'hi', hookSpecificOutput: { additionalContext: 'first\nsecond' } },
  ],
  [
    'Notification',
    [
      { terminalSequence: 'A', systemMessage: '1' },
      { terminalSequence: 'B', systemMessage: '2' },
    ],
    { terminalSequence: 'AB', systemMessage: '2' },
  ],
])('several answers to %s %j', (eventName, outputs, merged) => {
  // `toMatchObject` lets the merged answer hold more than the row lists, so a row says what must
  // be there and not what must be missing.
  expect(mergeOutputs(outputs, eventName)).toMatchObject(merged);
});

test('a hook that blocks is no error, and one that fails is no answer', () => {
  const error = new Error('late');
  const merged = aggregateResults(
    [
      result({ success: false, outcome: 'blocking', output: { decision: 'block', reason: 'no' } }),
      result({ success: false, error }),
    ],
    'PreToolUse',
  );
  // The blocking result carries no `error`, so `success: false` comes from the late hook alone.
  // Both durations count: 5 + 5 = 10.
  expect(merged).toMatchObject({ success: false, errors: [error], totalDuration: 10 });
  expect(merged.finalOutput?.getBlockingError()).toEqual({ blocked: true, reason: 'no' });
  // The wish to stop is dropped for this event, and just the duration of 5 is left.
  const afterFailure = aggregateResults([result({ output: { continue: false } })], 'StopFailure');
  expect(afterFailure).toEqual({ success: true, allOutputs: [], errors: [], totalDuration: 5 });
});
