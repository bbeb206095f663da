/*
 * Tests the checks that untyped values of agents and hosts pass through: targets and results of
 * deliveries, reports of active work, and screen contexts. The wrong targets, reports and contexts
 * are built from a valid one, so that a failure points to the rule that was broken.
 */
import { expect, test } from 'vitest';
import { parseActiveWorkSnapshot } from './activeWorkReport.ts';
import { isChannelDeliveryTarget, normalizeChannelDeliveryHostResult } from './channelDelivery.ts';
import { readScreenContext } from './liveRequests.ts';

const target = { channelName: 'chat', type: 'user', id: 'u1' };

// The text of 257 characters is one past the limit of 256, and `more` stands for any key that a
// target doesn't have.
test.each([
  [target, true],
  [{ ...target, type: 'chat' }, true],
  [{ ...target, type: 'room' }, false],
  [{ ...target, more: 1 }, false],
  [{ ...target, id: '' }, false],
  [{ ...target, id: 'x'.repeat(257) }, false],
  [[target], false],
])('%j is a target of deliveries: %s', (value, isTarget) => {
  expect(isChannelDeliveryTarget(value)).toBe(isTarget);
});

// The rows show in turn that a success loses its error text, that an unknown code falls back to
// the general one, and that an unknown status fails but keeps a known code, with 600 characters
// cut to 500.
test.each([
  [{ status: 'delivered', error: 'x' }, { status: 'delivered' }],
  [
    { status: 'failed', code: 'odd' },
    { status: 'failed', code: 'channel_delivery_failed', error: 'Channel delivery failed.' },
  ],
  [
    { status: 'odd', code: 'channel_delivery_timeout', error: 'x'.repeat(600) },
    { status: 'failed', code: 'channel_delivery_timeout', error: 'x'.repeat(500) },
  ],
])('%j is told as %j', (result, told) => {
  expect(normalizeChannelDeliveryHostResult(result)).toEqual(told);
});

test('a report of work counts only as a whole', () => {
  // An extra member of a hold is dropped, where an extra key of a target refuses it.
  const session = { sessionId: 's', holds: [{ category: 'shell', id: '1', more: 1 }] };
  const report = { v: 1, seq: 1, sessions: [session] };
  expect(parseActiveWorkSnapshot(report)?.sessions).toEqual([
    { sessionId: 's', holds: [{ category: 'shell', id: '1' }] },
  ]);
  // The last report has a valid session before the bad one: nothing of it may be taken, not even
  // the good part.
  const wrong = [
    { ...report, seq: 0 },
    { ...report, v: 2 },
    { ...report, sessions: Array(257).fill(session) },
    { ...report, sessions: [session, { sessionId: 's', holds: [{ category: 'odd', id: '1' }] }] },
  ];
  for (const each of wrong) expect(parseActiveWorkSnapshot(each)).toBeUndefined();
});

test('what is seen on a screen has limits', () => {
  const context = { appName: 'Mail', accessibilityText: '', screenshotPath: '/tmp/a.png' };
  // An empty title comes back as if none was given, while an empty accessibility text stays.
  // toEqual doesn't tell a missing key from an undefined one.
  expect(readScreenContext({ ...context, windowTitle: '' })).toEqual(context);
  expect(readScreenContext(context)).toEqual(context);
  for (const change of [
    { windowTitle: 'x'.repeat(2_049) },
    { appName: '' },
    { screenshotPath: 1 },
  ]) {
    expect(() => readScreenContext({ ...context, ...change })).toThrow('Invalid Vuzovud result.');
  }
});
