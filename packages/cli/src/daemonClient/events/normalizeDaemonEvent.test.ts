/*
 * Checks how raw daemon events become events for the screen, mostly through `normalizeDaemonEvent`
 * as a caller would use it. A table runs one payload after another and compares either the fields
 * of the result or the start of its diagnostic. The tests after it cover what a table can't show
 * well: results of several events, the choice among timestamps, redaction and the state of a
 * sign-in. They share small builders for envelopes and keep no state between them.
 */
import type { DaemonEventEnvelope } from '@tarn-code/acp-bridge/events/eventTypes';
import { expect, test } from 'vitest';
import { createBase, extractServerTimestamp } from './baseFields.ts';
import { forgetSeenEvents, updateMatchingFlow } from './deviceFlowState.ts';
import { normalizeDaemonEvent } from './normalizeDaemonEvent.ts';
import { isSensitiveKey, redactSensitiveFields } from './redaction.ts';

/**
 * `more` is spread last, so a test can replace any default, also the stamp 9 in `_meta`.
 */
const event = (type: string, data: unknown, more: object = {}): DaemonEventEnvelope => ({
  v: 1,
  type,
  data,
  _meta: { serverTimestamp: 9 },
  ...more,
});
/**
 * Builds the covered form, with the payload under `update`.
 */
const update = (sessionUpdate: string, fields: object) =>
  event('session_update', { update: { sessionUpdate, ...fields } });
/**
 * Permission events are found by both ids, so the rows and the question test share this pair.
 */
const ids = { sessionId: 's', requestId: 'r' };

/** The payload, and what it becomes; a text is the beginning of a diagnostic. */
test.each<[string, unknown, object | string]>([
  [
    'session_rewound',
    { promptId: 'p2', targetTurnIndex: 1, sessionId: 5 },
    { type: 'session.rewound', promptId: 'p2' },
  ],
  ['session_rewound', { promptId: 'p2' }, 'malformed session_rewound payload'],
  [
    'session_metadata_updated',
    { sessionId: 's', displayName: null },
    { type: 'session.metadata.changed' },
  ],
  ['session_metadata_updated', {}, 'missing sessionId'],
  [
    'approval_mode_changed',
    { sessionId: 's', previous: 'a', next: 'b', persisted: 'yes' },
    { persisted: false },
  ],
  ['permission_request', [], 'permission_request'],
  ['permission_resolved', ids, { outcome: JSON.stringify(ids), voterClientId: 'me' }],
  [
    'permission_resolved',
    { ...ids, outcome: { outcome: 'selected', optionId: 'x' } },
    { outcome: 'selected:x' },
  ],
  ['permission_resolved', { ...ids, outcome: { optionId: 'x' } }, { outcome: 'selected:x' }],
  ['permission_resolved', { ...ids, status: 'gone' }, { outcome: 'gone' }],
  [
    'memory_changed',
    { scope: 'managed', source: 'a', taskId: 't', touchedScopes: ['user'] },
    { taskId: 't' },
  ],
  [
    'memory_changed',
    { scope: 'managed', source: 'a', taskId: 't', touchedScopes: ['team'] },
    'malformed',
  ],
  [
    'memory_changed',
    { scope: 'global', filePath: 'f', mode: 'append', bytesWritten: 0 },
    { scope: 'global' },
  ],
  [
    'memory_changed',
    { scope: 'global', filePath: 'f', mode: 'prepend', bytesWritten: 0 },
    'malformed',
  ],
  ['settings_changed', { key: 'a.b' }, { key: 'a.b', scope: 'workspace' }],
  ['settings_reloaded', [], 'malformed settings_reloaded payload'],
  [
    'github_setup_completed',
    { releaseTag: 'v', readmeUrl: 'u', warnings: ['a', 1] },
    { workflows: [], warnings: ['a'] },
  ],
  ['mcp_server_added', { name: 'n', action: 'x' }, { serverName: 'n', action: 'added' }],
  [
    'mcp_server_managed',
    { serverName: 'n', action: 'restart' },
    'malformed mcp_server_managed payload',
  ],
  [
    'mcp_child_refused_batch',
    {
      refusedServers: [
        { name: 'a', transport: 'x', reason: 'budget_exhausted', more: 1 },
        { name: 'b' },
      ],
      budget: 1,
      liveCount: 1,
      reservedCount: 0,
    },
    { refusedServers: [{ name: 'a', transport: 'x', reason: 'budget_exhausted' }] },
  ],
  ['mcp_child_refused_batch', 5, 'non-object payload'],
  [
    'extensions_changed',
    { refreshed: 2, failed: 0, name: '' },
    { type: 'workspace.extensions.changed' },
  ],
  ['extensions_changed', { refreshed: 2, failed: 0, status: 'removed' }, 'malformed'],
  [
    'auth_device_flow_started',
    { deviceFlowId: 'f', providerId: 'other', expiresAt: 1 },
    'malformed',
  ],
  [
    'auth_device_flow_failed',
    { deviceFlowId: 'f', errorKind: 'expired_token', hint: '' },
    { errorKind: 'expired_token' },
  ],
  [
    'session_snapshot',
    { sessionId: 's', currentModelId: null, currentApprovalMode: 'x' },
    { type: 'session.fact' },
  ],
  [
    'session_snapshot',
    { sessionId: 's', currentApprovalMode: 'x' },
    'malformed session_snapshot payload',
  ],
  [
    'channel_delivery_result',
    { sessionId: 's', deliveryId: 'd', source: 'prompt', promptId: 'p', status: 'delivered' },
    { type: 'session.fact' },
  ],
  [
    'channel_delivery_result',
    {
      sessionId: 's',
      deliveryId: 'd',
      source: 'prompt',
      promptId: 'p',
      status: 'delivered',
      more: 1,
    },
    'malformed',
  ],
  ['turn_error', {}, { type: 'turn.failed', message: 'The turn has failed.' }],
  ['constructor', {}, 'unknown event constructor'],
])('%s with %j', (type, data, expected) => {
  // Every row is sent by client `me`, which is how the permission rows come to expect
  // `voterClientId: 'me'`. No row may yield a second event.
  const [first, ...rest] = normalizeDaemonEvent(event(type, data, { originatorClientId: 'me' }));
  expect(rest).toEqual([]);
  // Objects are matched in part, so a row lists only the fields it is about. A text needs only to
  // occur in the diagnostic, which lets `malformed` stand for the longer message.
  if (typeof expected === 'object') expect(first).toMatchObject(expected);
  else expect(first).toMatchObject({ type: 'debug', text: expect.stringContaining(expected) });
});

test('a question shows its options, and no keys', () => {
  const toolCall = { title: 'Run', rawInput: { apiKey: 'secret', command: 'x' } };
  // The second option has a label but no `optionId`. Nobody could answer with it, so the expected
  // list holds just the first.
  const options = [{ optionId: 'a', name: 'Allow', kind: 'allow_once' }, { label: 'b' }];
  // `toEqual` and not `toMatchObject`, so that an unexpected field, such as a key that slipped
  // through, makes the test fail.
  expect(normalizeDaemonEvent(event('permission_request', { ...ids, toolCall, options }))).toEqual([
    {
      type: 'permission.request',
      serverTimestamp: 9,
      ...ids,
      title: 'Run',
      options: [{ optionId: 'a', label: 'Allow', raw: options[0] }],
      toolCall: { title: 'Run', rawInput: { apiKey: '[redacted]', command: 'x' } },
    },
  ]);
  // Redaction has to work on a copy; the payload of the caller still holds its key afterwards.
  expect(toolCall.rawInput.apiKey).toBe('secret');
});

test('messages of a running turn stand alone, each with its files', () => {
  const picture = { type: 'image', attachmentId: 'i' };
  // Two messages but one id: the ids can't be matched to messages and must all be dropped. `items`
  // has an entry for the first message only, so its picture is expected between `a` and `b`.
  const data = {
    sessionId: 's',
    messages: ['a', 'b'],
    messageIds: ['1'],
    items: [{ content: [picture] }],
  };
  const told = normalizeDaemonEvent(event('mid_turn_message_injected', data));
  expect(told.map(({ type }) => type)).toEqual([
    'user.text.delta',
    'user.attachment',
    'user.text.delta',
  ]);
  expect(told[0]).toMatchObject({ text: 'a', meta: { tarnDiscreteMessage: true, midTurn: true } });
  // Even the first message gets no id, though `1` stands at its place, because the lengths differ.
  expect(told[0]).not.toHaveProperty('meta.messageId');
  // This reason for a cancelled prompt must leave no trace on the screen, not even a diagnostic.
  const failed = event('prompt_cancelled', { reason: 'forward_failed' });
  expect(normalizeDaemonEvent(failed)).toEqual([]);
});

test('plans, tools and figures of the agent', () => {
  // Only the first entry can be drawn. The one with an empty content and the bare text are missing
  // from the list of the plan, yet `rawOutput` keeps all three as they came.
  const entries = [{ content: 'Write tests', status: 'completed' }, { content: '' }, 'x'];
  // The id of the event becomes part of the tool call's id, here `daemon-plan-42`.
  const plan = { ...update('plan', { entries, _meta: { tarnSessionWorkflow: 'true' } }), id: 42 };
  expect(normalizeDaemonEvent(plan)).toMatchObject([
    {
      toolCallId: 'daemon-plan-42',
      content: [{ content: { text: '- [x] Write tests' } }],
      rawOutput: { entries },
    },
  ]);
  // Nothing says where the tool comes from, so the server has to be read out of its name.
  const call = { toolCallId: 't', _meta: { toolName: 'mcp__github__search' } };
  expect(normalizeDaemonEvent(update('tool_call', call))).toMatchObject([
    { provenance: 'mcp', serverId: 'github' },
  ]);
  // Only the output is counted, and the input is expected as 0. The empty text beside it must not
  // add a message.
  const usage = { usage: { outputTokens: 7 } };
  const costs = update('agent_message_chunk', {
    content: { type: 'text', text: '' },
    _meta: usage,
  });
  expect(normalizeDaemonEvent(costs)).toMatchObject([
    { type: 'assistant.usage', usage: { inputTokens: 0, outputTokens: 7 } },
  ]);
});

// Rows after the first empty `_meta`, since the stamp 9 of the builder would otherwise win over
// each `timestamp`. The first row shows that the envelope's own stamp goes before the one in
// `_meta`. In the second, `x` is tried first, can't be read as a date and gives way to the digits.
// The third writes the same moment as a date.
test.each<[object, number | undefined]>([
  [{ serverTimestamp: 5, _meta: { serverTimestamp: 9 } }, 5],
  [
    { _meta: {}, data: { update: { timestamp: '1704164645000', _meta: { timestamp: 'x' } } } },
    1_704_164_645_000,
  ],
  [
    { _meta: {}, data: { update: { _meta: { timestamp: '2024-01-02T03:04:05Z' } } } },
    1_704_164_645_000,
  ],
  [{ _meta: {}, data: { timestamp: 'never' } }, undefined],
])('%j was told at %s', (fields, time) => {
  expect(extractServerTimestamp({ ...event('x', {}), ...fields })).toBe(time);
});

test('an event names its records, and its raw form without keys', () => {
  // The 7 is no text and the second `a` is a repetition, so `a` and `b` remain. The segment id is
  // one character over the limit of 512 and is left out, not cut.
  const tarnTranscript = { sourceRecordIds: ['a', 7, 'b', 'a'], segmentId: 'x'.repeat(513) };
  const base = createBase(event('x', { token: 'secret', _meta: { tarnTranscript } }), {
    includeRawEvent: true,
  });
  expect(base).toMatchObject({
    sourceRecordIds: ['a', 'b'],
    rawEvent: { data: { token: '[redacted]' } },
  });
  expect(base).not.toHaveProperty('segmentId');
});

test('names that may hold a key', () => {
  // The same kind of name in camel case, with hyphens and with underscores: the spelling must not
  // matter.
  const secret = [
    'clientSecret',
    'X-Auth-Token',
    'db_password',
    'Set-Cookie',
    'aws_access_key',
    'X-Api-Key',
  ];
  // These contain a telling word but name a count, a hint, a path or a person, and hiding them
  // would lose useful details.
  const harmless = [
    'inputTokens',
    'maxTokens',
    'author',
    'oauth',
    'passwordHint',
    'secretName',
    'privateKeyPath',
    '',
  ];
  // Filtering and comparing whole lists makes a failure show which name was judged wrongly.
  expect(secret.filter(isSensitiveKey)).toEqual(secret);
  expect(harmless.filter(isSensitiveKey)).toEqual([]);
  // Seventeen lists around one text are deep enough to reach the limit of the redaction, which
  // then puts a mark in place of the rest.
  let deep: unknown = 'end';
  for (let depth = 0; depth < 17; depth++) deep = [deep];
  expect(JSON.stringify(redactSensitiveFields(deep))).toContain('[truncated]');
});

test('news of a sign-in count once, and anew in another session', () => {
  // The flow has already taken in event 900; the cases below differ only in flow id, event id and
  // whether that number was forgotten.
  const state = { flows: { p: { deviceFlowId: 'f', lastSeenEventId: 900, status: 'pending' } } };
  const authorize = (flow: (typeof state)['flows']['p']) => ({ ...flow, status: 'authorized' });
  // `toBe` asks for the very same object: 900 is not above 900, so the event is old and nothing is
  // copied.
  expect(updateMatchingFlow(state, 'f', 900, authorize)).toBe(state);
  // An unknown flow gives undefined and not the old state, so a caller can tell the two apart.
  expect(updateMatchingFlow(state, 'g', 901, authorize)).toBeUndefined();
  expect(updateMatchingFlow(state, 'f', 901, authorize)?.flows['p']?.status).toBe('authorized');
  // Event 12 would be old next to 900. Once the number is forgotten the flow counts from 0, and 12
  // is news again.
  const moved = updateMatchingFlow(forgetSeenEvents(state), 'f', 12, flow => ({
    ...flow,
    status: 'authorized',
  }));
  expect(moved?.flows['p']?.status).toBe('authorized');
});
