/*
 * Puts one question to a mediator and votes on it, to check the verdict under each policy, what a
 * forbidden vote leaves behind and which entries the audit ring drops. The helper `ask` collects
 * events and log lines in arrays, so a test can see what the host was told.
 */
import { expect, test } from 'vitest';
import type { EventInput } from '../events/eventBus.ts';
import { PermissionAuditRing } from './permissionAuditRing.ts';
import { MultiClientPermissionMediator } from './permissionMediator.ts';
import type { PermissionPolicy } from './permissionPolicies.ts';

const allow = { outcome: { outcome: 'selected', optionId: 'yes' } };

function ask(policy: PermissionPolicy | undefined, originatorClientId?: string) {
  const events: EventInput[] = [];
  const lines: string[] = [];
  const mediator = new MultiClientPermissionMediator({
    emit: (_sessionId, event) => events.push(event),
    log: line => lines.push(line),
    policy,
  });
  const question = {
    sessionId: 's',
    originatorClientId,
    toolCall: {},
    options: [{ optionId: 'yes' }],
  };
  const answer = mediator.ask(question, new AbortController().signal);
  // `ask` runs synchronously up to its first `await`, so the question is already pending here and
  // its random id can be looked up.
  const [{ requestId = '' } = {}] = mediator.listOf('s');
  // Gives the mediator's boolean, or the `reason` of the error it throws, so that one table column
  // can hold either.
  const vote = (voter: object, response: object = allow) => {
    try {
      return mediator.vote('s', requestId, response, voter);
    } catch (error) {
      return (error as { fields: { reason: string } }).fields.reason;
    }
  };
  return { mediator, events, lines, answer, vote };
}

test.each<[PermissionPolicy, string | undefined, object, boolean | string]>([
  ['first-responder', 'a', {}, true],
  ['designated', 'a', { clientId: 'a' }, true],
  ['designated', 'a', { clientId: 'b' }, 'designated_mismatch'],
  ['designated', 'a', {}, 'designated_mismatch'],
  ['designated', undefined, { clientId: 'b' }, true],
  ['local-only', 'a', { clientId: 'b', fromLoopback: true }, true],
  ['local-only', 'a', { clientId: 'a' }, 'remote_not_allowed'],
])('%s: prompt of %s, vote of %j -> %s', (policy, originator, voter, verdict) => {
  expect(ask(policy, originator).vote(voter)).toBe(verdict);
});

test('a forbidden vote leaves the question open and is told; anybody may take it back', async () => {
  const { mediator, events, lines, answer, vote } = ask('designated', 'a');
  vote({});
  expect(events.at(-1)).toMatchObject({
    type: 'permission_forbidden',
    originatorClientId: 'a',
    data: { sessionId: 's', reason: 'designated_mismatch' },
  });
  // For a voter without an id the key is left out, not sent as undefined.
  expect(events.at(-1)?.data).not.toHaveProperty('clientId');
  expect(lines.at(-1)).toMatch(/by client <anonymous>$/);
  // A cancellation is handled before the policy is asked, so `b` succeeds where its answer would
  // be forbidden.
  expect(vote({ clientId: 'b' }, { outcome: { outcome: 'cancelled' } })).toBe(true);
  expect(await answer).toMatchObject({ outcome: { outcome: 'cancelled' } });
  // The question is no longer pending, so even the designated client gets false and no error.
  expect(vote({ clientId: 'a' })).toBe(false);
  // One entry is expected: neither the cancellation nor the late vote is put into the audit.
  expect(mediator.audit.snapshotForSession('s')).toMatchObject([
    { outcome: { kind: 'forbidden', reason: 'designated_mismatch' } },
  ]);
});

test('the audit keeps the newest votes', () => {
  const ring = new PermissionAuditRing(2);
  // Takes an entry from a real vote as the pattern for the three that follow. Without a policy the
  // default lets the anonymous vote count.
  const [entry] = (() => {
    const { mediator, vote } = ask(undefined);
    vote({});
    return mediator.audit.snapshot();
  })();
  if (!entry) throw new Error('The vote was not kept.');
  for (const requestId of ['A', 'B', 'C']) ring.push({ ...entry, requestId });
  expect(ring.snapshot().map(({ requestId }) => requestId)).toEqual(['B', 'C']);
  expect(ring.snapshot(1).map(({ requestId }) => requestId)).toEqual(['C']);
  for (const capacity of [0, 1.5]) expect(() => new PermissionAuditRing(capacity)).toThrow('got');
});
