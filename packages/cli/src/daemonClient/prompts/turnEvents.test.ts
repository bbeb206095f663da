/*
 * Checks what an event means to somebody who waits for the prompt `p1`: a result, nothing, or a
 * thrown error.
 */
import type { DaemonEventEnvelope } from '@tarn-code/acp-bridge/events/eventTypes';
import { expect, test } from 'vitest';
import { matchTurnEvent } from './turnEvents.ts';

/**
 * `data` is spread last, so a case can replace the prompt id by `p2`.
 */
const event = (type: string, data: object): DaemonEventEnvelope => ({
  v: 1,
  type,
  data: { promptId: 'p1', ...data },
  _meta: { serverTimestamp: 0 },
});
/**
 * Upper and lower case are both accepted, as are the version digits 4 and 1. A 7 in one id, as in
 * a case below, drops the whole branch point but keeps the stop reason.
 */
const branchPoint = {
  assistantRecordUuid: 'AAAAAAAA-BBBB-4CCC-8DDD-EEEEEEEEEEEE',
  checkpointUuid: 'aaaaaaaa-bbbb-1ccc-bddd-eeeeeeeeeeee',
};

test.each([
  ['turn_complete', {}, { stopReason: 'end_turn' }],
  [
    'turn_complete',
    { branchPoint: { ...branchPoint, more: 1 } },
    { stopReason: 'end_turn', branchPoint },
  ],
  ['turn_complete', { branchPoint, stopReason: 'cancelled' }, { stopReason: 'cancelled' }],
  [
    'turn_complete',
    { branchPoint: { ...branchPoint, checkpointUuid: 'aaaaaaaa-bbbb-7ccc-8ddd-eeeeeeeeeeee' } },
    { stopReason: 'end_turn' },
  ],
  ['turn_complete', { promptId: 'p2' }, undefined],
  ['turn_error', { promptId: 'p2' }, undefined],
  ['session_update', {}, undefined],
])('%s with %j gives %j', (type, data, result) => {
  expect(matchTurnEvent(event(type, data), 'p1')).toEqual(result);
});

test('a failed turn is an error of its own kind', () => {
  // The event carries neither code nor message, so the defaults are seen here.
  expect(() => matchTurnEvent(event('turn_error', {}), 'p1')).toThrow(
    expect.objectContaining({
      status: 500,
      code: 'turn_error',
      message: 'Prompt failed',
      _daemonTurnError: true,
    }),
  );
});
