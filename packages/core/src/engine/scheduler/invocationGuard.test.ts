/*
 * Feeds made-up host answers into the guard evaluation and compares the decisions that come out,
 * then checks which requests are left when ids repeat. Refusals are compared with the exported
 * reasons, so a denial and a failed check can't be mixed up.
 */
import { expect, test } from 'vitest';
import { makeRequest } from '../../tools/base/testTools.ts';
import {
  dedupeRequestsByCallId,
  evaluateToolInvocationGuard,
  GUARD_DENIAL_REASON,
  GUARD_FAILURE_REASON,
} from './invocationGuard.ts';

/**
 * Built anew for each case, so no case starts with a signal that another has aborted.
 */
const context = () => ({
  signal: new AbortController().signal,
  callId: '1',
  toolName: 'look',
  args: { list: [1] },
});

test.each<[string, unknown, object]>([
  ['yes', { allowed: true }, { allowed: true }],
  ['no', { allowed: false, reason: 'late' }, { allowed: false, reason: 'late' }],
  [
    'no without a word',
    { allowed: false, reason: ' ' },
    { allowed: false, reason: GUARD_DENIAL_REASON },
  ],
  ['something else', { allowed: 'yes' }, { allowed: false, reason: GUARD_FAILURE_REASON }],
  ['nothing', undefined, { allowed: false, reason: GUARD_FAILURE_REASON }],
])('a host that answers %s', async (_case, answer, decision) => {
  expect(await evaluateToolInvocationGuard(async () => answer, context())).toEqual(decision);
});

test('a host that fails, or answers after an abort, allows nothing; its arguments are a copy', async () => {
  const abort = new AbortController();
  const given = { ...context(), signal: abort.signal };
  const failing = await evaluateToolInvocationGuard(async ({ args }) => {
    Object.assign(args, { list: [] });
    throw new Error('down');
  }, given);
  const late = await evaluateToolInvocationGuard(async () => {
    // The abort comes while the host is still answering, so even its clear yes ends as a refusal.
    abort.abort();
    return { allowed: true };
  }, given);
  expect([failing, late]).toEqual(Array(2).fill({ allowed: false, reason: GUARD_FAILURE_REASON }));
  expect(given.args).toEqual({ list: [1] });
});

test('one answer with the same call twice runs it once', () => {
  // The second '1' is dropped, while c has an empty id and stays both times it is passed.
  const [a, b, c] = ['1', '1', ''].map(callId => makeRequest('look', {}, { callId }));
  expect(dedupeRequestsByCallId([a!, b!, c!, c!])).toEqual([a, c, c]);
});
