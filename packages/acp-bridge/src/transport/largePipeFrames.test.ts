/*
 * Checks what is reported of a large message and how its size is estimated. The helper `classify`
 * sets the threshold to 100 bytes, so that tiny messages count as large; `update` builds a tool
 * update whose content holds four bytes of text. The first cases compare whole records, then a
 * long history and the naming of kinds, and the last one calls the size counter directly.
 */
import { expect, test } from 'vitest';
import { classifyLargePipeFrame, countApproximateJsonBytes } from './largePipeFrames.ts';

const classify = (message: unknown, bytes = 100) =>
  classifyLargePipeFrame({ direction: 'received', bytes, message }, 100);
const update = (rest: object = {}) => ({
  sessionUpdate: 'tool_call_update',
  content: [{ type: 'content', content: { type: 'text', text: 'four' } }],
  _meta: { toolName: 'read_file', provenance: 'builtin' },
  ...rest,
});

test('only large messages are described, and nothing is said of what they say', () => {
  const params = { update: update({ rawOutput: 'output' }) };
  const message = { method: 'session/update', params };
  // 99 bytes stay below the threshold, while exactly 100 already count as large.
  expect(classify(message, 99)).toBeUndefined();
  expect(classify(message)).toEqual({
    direction: 'received',
    bytes: 100,
    thresholdBytes: 100,
    messageKind: 'notification',
    sourceClass: 'session_update_notification',
    method: 'session/update',
    sessionUpdate: 'tool_call_update',
    toolName: 'read_file',
    toolProvenance: 'builtin',
    maxContentTextBytes: 4,
    maxRawOutputTextBytes: 6,
    rawOutputKind: 'text',
  });
});

test('of a long history only the ends are looked at', () => {
  // Only the last of 251 updates is a plan, so `mixedSessionUpdate` proves that the end is looked
  // at as well as the beginning. Its `[1]` makes 3 bytes: two brackets and a digit.
  const updates = [
    ...Array.from({ length: 250 }, () => update()),
    { sessionUpdate: 'plan', rawOutput: [1] },
  ];
  const expected = {
    updateCount: 251,
    summarizedUpdateCount: 200,
    summarizedUpdateStrategy: 'prefix_and_suffix',
    mixedSessionUpdate: true,
    maxRawOutputApproxBytes: 3,
  };
  expect(classify({ id: 1, result: { updates } })).toMatchObject({
    ...expected,
    sourceClass: 'load_updates_response',
  });
  // `history` is an arbitrary name: any record in `_meta` that has a list of updates will do.
  expect(classify({ id: 1, result: { _meta: { history: { updates } } } })).toMatchObject({
    ...expected,
    sourceClass: 'load_session_bulk_replay_response',
  });
});

test.each([
  [{ id: 1 }, 'unknown', 'unknown'],
  [[], 'unknown', 'unknown'],
  [{ id: 1, error: {} }, 'response', 'jsonrpc_response'],
  [{ id: 1, method: 'session/update' }, 'request', 'jsonrpc_request'],
  [{ method: 'other' }, 'notification', 'jsonrpc_request'],
])('%j is a %s', (message, messageKind, sourceClass) => {
  expect(classify(message)).toMatchObject({ messageKind, sourceClass });
});

test('sizes are counted up to a budget', () => {
  // The undefined element counts as the `null` that JSON writes for it, the undefined member not
  // at all, and `é` as two bytes. Using the same part twice is no cycle.
  const part = { a: [1, null, undefined], b: undefined, c: 'é' };
  const bytes = Buffer.byteLength(JSON.stringify([part, part]));
  expect(countApproximateJsonBytes([part, part])).toEqual({ bytes, isCapped: false });
  // The opening quote leaves room for 49 of the 100 characters, which makes 50 bytes and a capped
  // count.
  expect(countApproximateJsonBytes('x'.repeat(100), 50)).toEqual({ bytes: 50, isCapped: true });
  const circle: unknown[] = [];
  circle.push(circle);
  expect(countApproximateJsonBytes(circle).isCapped).toBe(true);
});
