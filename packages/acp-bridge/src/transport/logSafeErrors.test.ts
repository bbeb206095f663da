/*
 * Checks which parts of an error get to the agent, and the line that describes a full queue. The
 * helper `fail` throws a given error through `withLogSafeAcpError` and returns the answer made
 * from it. Its reserve callback throws as well, so each case also shows that a failing callback
 * doesn't hold up the answer.
 */
import { inspect } from 'node:util';
import { expect, test, vi } from 'vitest';
import { AcpRequestError } from '../errors/acpRequestError.ts';
import { safeTransportFailureDetail, withLogSafeAcpError } from './logSafeErrors.ts';

const fail = async (error: unknown) => {
  const reserve = vi.fn(() => {
    throw new Error('no room');
  });
  const thrown = await withLogSafeAcpError(() => {
    throw error;
  }, reserve).catch(caught => caught);
  const answer = thrown.toJson();
  // The callback gets the answer once, before `toJson` returns.
  expect(reserve).toHaveBeenCalledExactlyOnceWith(answer);
  // Printing shows the code alone, though the answer still holds its message and data.
  expect(inspect(answer)).toBe(inspect({ code: answer.code, payloadOmitted: true }));
  return answer;
};

// The path is dropped in both cases. The hint of 600 characters keeps 500 and gets an ellipsis,
// and without an `errorKind` no data is left.
test.each([
  [
    new AcpRequestError(-32002, 'No /home/me/x', {
      errorKind: 'missing_file',
      path: '/home/me/x',
      hint: 'h'.repeat(600),
    }),
    {
      code: -32002,
      message: 'Resource not found',
      data: { errorKind: 'missing_file', hint: `${'h'.repeat(500)}…` },
    },
  ],
  [
    new AcpRequestError(-32050, 'Own', { path: '/home' }),
    { code: -32050, message: 'ACP client request failed' },
  ],
  [new Error('Plain'), { code: -32603, message: 'Internal error', data: { details: 'Plain' } }],
  ['a text', { code: -32603, message: 'Internal error' }],
])('the agent learns little of %o', async (error, answer) => {
  expect(await fail(error)).toEqual(answer);
});

test('a full queue is described in one line without its content', () => {
  const error = { code: 'ndjson_queue_limit_exceeded', budget: 'inbound_request' };
  const sizes = { requiredBytes: 4096, availableBytes: 0, maxQueuedBytes: 1048576 };
  expect(safeTransportFailureDetail({ ...error, ...sizes })).toBe(
    'inbound_request:required=4096:available=0:cap=1048576',
  );
  // A space makes the budget no valid name, 1.5 is rounded down, and missing sizes become question
  // marks.
  expect(safeTransportFailureDetail({ ...error, budget: 'a b', requiredBytes: 1.5 })).toBe(
    'unknown:required=1:available=?:cap=?',
  );
  expect(safeTransportFailureDetail(new Error('x'))).toBeUndefined();
});
