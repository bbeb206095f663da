/*
 * Checks which tool updates name a sub-session, and which permission events are read at all. The
 * events are built by hand in the shape that the readers expect, with one detail wrong in each
 * case that must yield undefined.
 */
import { expect, test } from 'vitest';
import { toolPermissionEvent, workerIdFromEvent } from './sessionEventReadings.ts';

const ID = '1a2b3c4d-5e6f-4711-8899-aabbccddeeff';
/**
 * `meta` is spread last, so a case can replace the provenance.
 */
const createUpdate = (rawOutput: string, meta = {}) => ({
  type: 'session_update',
  data: {
    update: {
      sessionUpdate: 'tool_call_update',
      status: 'completed',
      _meta: { toolName: 'create_sub_session', provenance: 'builtin', ...meta },
      rawOutput,
    },
  },
});

// The third case has a label that doesn't fit its ID, the fourth another scheme.
test.each([
  [createUpdate(`[🧵 1a2b3c4d](tarn-session://${ID}) started`), ID],
  [createUpdate(`[🧵 1a2b3c4d](tarn-session://${ID}) completed (stopReason: end_turn)`), ID],
  [createUpdate(`[🧵 ffffffff](tarn-session://${ID}) started`), undefined],
  [createUpdate(`[🧵 1a2b3c4d](https://${ID}) started`), undefined],
  [createUpdate(`[🧵 1a2b3c4d](tarn-session://${ID}) started`, { provenance: 'mcp' }), undefined],
  [{ type: 'session_update', data: [] }, undefined],
])('the session that an event names, %#', (event, sessionId) => {
  expect(workerIdFromEvent(event)).toBe(sessionId);
});

test('an answer to a question settles it; an id without end is none', () => {
  const [type, requestId] = ['permission_resolved', 'r'];
  expect(toolPermissionEvent({ type, data: { requestId } })?.pending).toBe(false);
  // 257 characters are one more than allowed.
  expect(toolPermissionEvent({ type, data: { requestId: 'r'.repeat(257) } })).toBeUndefined();
});
