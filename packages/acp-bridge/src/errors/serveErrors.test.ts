/*
 * Pins down the texts, fields and statuses that callers of the daemon get to see. The errors are
 * only built and never thrown, since all that counts is settled in their constructors.
 */
import { expect, test } from 'vitest';
import { AgentRequestError } from './agentRequestError.ts';
import {
  BridgeChannelQuarantinedError,
  MAX_WORKSPACE_PATH_LENGTH,
  RestoreInProgressError,
  type ServeError,
  SessionNotFoundError,
  WorkspaceMismatchError,
} from './serveErrors.ts';

// In `RestoreInProgressError` the action under way comes first and the requested one second; the
// text names both, so a swap would show here. An id is quoted as JSON, which escapes the quote
// inside it.
test.each<[ServeError, string]>([
  [new SessionNotFoundError('s"1'), 'No session with id "s\\"1"'],
  [new SessionNotFoundError('s1', 'Start one'), 'No session with id "s1". Start one'],
  [
    new RestoreInProgressError('s1', 'spawn', 'load'),
    'Session "s1" is already being registered by a caller-supplied-id spawn; retry session/load after it completes',
  ],
  [
    new RestoreInProgressError('s1', 'load', 'resume'),
    'Session "s1" is already being restored via session/load; retry session/resume after it completes',
  ],
  [
    new RestoreInProgressError('s1', 'resume', 'spawn', { reason: 'awaiting_abandoned_cleanup' }),
    'Session "s1" timed out during session/resume and its abandoned registration has not settled yet; retry the spawn once cleanup completes',
  ],
  [
    new BridgeChannelQuarantinedError(),
    'The ACP channel is unavailable for new sessions while timed-out restore cleanup is pending',
  ],
])('%#: %s', (error, message) => {
  expect(error.message).toBe(message);
});

// One character over the limit is enough for the cut, and the field of the answer holds the same
// cut text as the member.
test('a path without an end is cut', () => {
  const error = new WorkspaceMismatchError('/a', 'x'.repeat(MAX_WORKSPACE_PATH_LENGTH + 1));
  expect(error.requested).toBe(`${'x'.repeat(MAX_WORKSPACE_PATH_LENGTH)}…[truncated]`);
  expect(error.fields).toEqual({ bound: '/a', requested: error.requested });
});

// The pairs with the same number show the order of the rules: -32602 alone means 400, but a listed
// kind such as `session_id_conflict` turns it into 409. The unlisted `bad_name` keeps 400 and
// serves as the code.
test.each([
  [-32000, { authMethods: ['a'] }, 409, 'sign_in_required'],
  [-32002, {}, 404, 'not_found'],
  [-32002, { errorKind: 'session_not_found' }, 404, 'session_not_found'],
  [-32602, { errorKind: 'bad_name' }, 400, 'bad_name'],
  [-32602, { errorKind: 'session_id_conflict' }, 409, 'session_id_conflict'],
  [-32603, { errorKind: 'history_replay_limit' }, 413, 'history_replay_limit'],
  [-32603, { errorKind: 'unheard_of' }, 502, 'agent_error'],
  [-32099, undefined, 502, 'agent_error'],
])('the refusal %d with %j is answered with %d %s', (rpcCode, data, status, code) => {
  expect(new AgentRequestError(rpcCode, 'No.', data)).toMatchObject({ status, code, data });
});
