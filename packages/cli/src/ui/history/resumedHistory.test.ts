/*
 * Turns hand-made session records into screen entries and compares them with what a live session
 * would have shown. Small builders make one record each, and `convert` runs a list of them through
 * the conversion and drops the times. The tests after that work on neighbouring steps: ids, the
 * wording of mentions, collapsing, the cut of very long lists and the wait for the goal. One
 * counter gives all records their uuids, so no test may rely on a fixed one.
 */
import { describeAtCommand } from '@tarn-code/core/engine/mentions/atCommandDisplay';
import type { ChatRecord } from '@tarn-code/core/sessions/records/chatRecord';
import { expect, test } from 'vitest';
import { SUPERSEDED_FINDINGS_NOTICE } from '../components/toolGroups/findingsCoalescing.ts';
import { applyCollapsePolicyAndSummary, keepNewestItems } from './collapseOnResume.ts';
import { waitForGoalRuntime } from './goalStatus.ts';
import type { HistoryItem } from './historyItem.ts';
import { buildResumedHistoryItems, convertToHistoryItems } from './resumedHistory.ts';

/**
 * Without a registry no tool is found, so calls are described from their bare arguments: `{ path:
 * 'one' }` becomes "path: one".
 */
const CONFIG = { getToolRegistry: () => undefined };

let count = 0;
/**
 * All records have the same time and no parent, so the order of the entries comes from the order
 * of the list. `fields` is spread last and can replace any default.
 */
function record(fields: Partial<ChatRecord> & Pick<ChatRecord, 'type'>): ChatRecord {
  return {
    uuid: `r${++count}`,
    parentUuid: null,
    sessionId: 's',
    timestamp: '2026-01-02T03:04:05.000Z',
    cwd: '/project',
    version: '1',
    ...fields,
  };
}

const prompt = (text: string, systemPayload?: object) =>
  record({ type: 'user', message: { role: 'user', parts: [{ text }] }, systemPayload });
const system = (subtype: string, systemPayload: object) =>
  record({ type: 'system', subtype, systemPayload });
/**
 * The calls carry no id on purpose: the conversion then numbers them within the answer, from
 * `call-0` on.
 */
const calls = (...names: string[]) =>
  record({
    type: 'assistant',
    message: {
      role: 'model',
      parts: [
        { text: 'hm', thought: true },
        { text: 'Let me see.' },
        ...names.map(name => ({ functionCall: { name, args: { path: name } } })),
      ],
    },
  });
/**
 * The response has a name but no id, and the callId "other" belongs to no call. A result can
 * therefore find its row only through the name of the tool.
 */
const result = (
  name: string,
  resultDisplay: NonNullable<ChatRecord['toolCallResult']>['resultDisplay'],
) =>
  record({
    type: 'tool_result',
    message: { role: 'user', parts: [{ functionResponse: { name, response: {} } }] },
    toolCallResult: { callId: 'other', status: 'success', resultDisplay },
  });

/**
 * Times are taken off so that `toEqual` can compare whole entries.
 */
function convert(messages: ChatRecord[]) {
  return convertToHistoryItems({ messages }, CONFIG).map(({ timestamp: _, ...item }) => item);
}

// Neither prompt record has a `promptId`. It has to come from the telemetry record behind each
// prompt, which itself must not leave an entry.
test('a session can also go back when only the answers name its prompts', () => {
  const answer = (prompt_id: string) =>
    system('ui_telemetry', { uiEvent: { 'event.name': 'tarn-code.api_response', prompt_id } });
  const items = convert([prompt('a'), answer('s########1'), prompt('b'), answer('s########2')]);
  expect(items).toEqual([
    { type: 'user', text: 'a', promptId: 's########1' },
    { type: 'user', text: 'b', promptId: 's########2' },
  ]);
});

test('of a prompt that was taken back nothing is left', () => {
  const read = (file: string) => system('at_command', { filesRead: [file], status: 'success' });
  // What was read waits for the next prompt. "go on" has no "@", so a.ts is dropped; c.ts replaces
  // b.ts before the second prompt takes it; d.ts has no prompt behind it and never appears.
  const items = convert([
    read('a.ts'),
    prompt('go on', {}),
    read('b.ts'),
    read('c.ts'),
    prompt('see @c.ts', {}),
    read('d.ts'),
  ]);
  expect(items).toMatchObject([
    { type: 'user', text: 'go on' },
    { type: 'user', text: 'see @c.ts' },
    { type: 'tool_group', tools: [{ description: 'Read file c.ts' }] },
  ]);
});

test('a session looks as it did live', () => {
  // Some of these records must leave nothing: the goal runtime message, the notification without a
  // `displayText`, the checkpoint and the telemetry. Of the four stored outputs just "shown"
  // survives, since one is suppressed, one has a number as its type and one is no object.
  const items = convert([
    system('at_command', { filesRead: ['docs/', 'docs/guide.md'], status: 'success' }),
    prompt('expanded <system-reminder>\nx\n</system-reminder>', { displayText: 'read @docs' }),
    calls('one', 'two', 'three'),
    result('two', 'found'),
    record({
      type: 'user',
      subtype: 'goal_runtime',
      message: { role: 'user', parts: [{ text: 'x' }] },
    }),
    record({ type: 'user', subtype: 'cron', systemPayload: { displayText: 'It is noon.' } }),
    record({
      type: 'user',
      subtype: 'notification',
      message: { role: 'user', parts: [{ text: 'x' }] },
    }),
    system('slash_command', {
      outputHistoryItems: [
        { type: 'info', text: 'shown', timestamp: '2026-01-01' },
        { type: 'info', text: 'hidden', display: { suppressOnRestore: true } },
        { type: 3 },
        'text',
      ],
    }),
    system('chat_compression', {
      info: { compressionStatus: 1, originalTokenCount: 9, newTokenCount: 3 },
    }),
    system('goal_state', { cause: 'checkpoint' }),
    system('goal_state', { cause: 'pause', snapshot: { goal: { objective: 'All tests pass' } } }),
    system('ui_telemetry', {}),
  ]);
  // `toMatchObject` lets members of an entry go unnamed but still compares the length of the list,
  // so an additional entry fails here. Of the three calls only "two" got a result; the others keep
  // the status they began with.
  expect(items).toMatchObject([
    { type: 'user', text: 'read @docs' },
    {
      type: 'tool_group',
      tools: [
        { callId: 'at-command-1', name: 'Read Directory', description: 'Read directory docs' },
        { callId: 'at-command-2', name: 'Read File', description: 'Read file guide.md' },
      ],
    },
    { type: 'vururi_thought', text: 'hm' },
    { type: 'vururi', text: 'Let me see.' },
    {
      type: 'tool_group',
      tools: [
        { callId: 'call-0', name: 'one', status: 'Canceled', description: 'path: one' },
        { callId: 'call-1', name: 'two', status: 'Success', resultDisplay: 'found' },
        { callId: 'call-2', name: 'three', status: 'Canceled' },
      ],
    },
    { type: 'notification', text: 'It is noon.' },
    { type: 'info', text: 'shown' },
    { type: 'compression', compression: { isPending: false, newTokenCount: 3 } },
    { type: 'goal_state', cause: 'pause', objective: 'All tests pass' },
  ]);
});

test.each([
  ['**Looking** at files', { subject: 'Looking', text: 'at files' }],
  ['I see **two** ways', { text: 'I see **two** ways' }],
])('the thought "%s" has its subject, and an answer of line breaks is none', (text, thought) => {
  // The answer between the thought and the call is two line breaks. It must not become an entry,
  // which is why exactly two are expected.
  const parts = [{ text, thought: true }, { text: '\n\n' }, { functionCall: { name: 'one' } }];
  const items = convert([record({ type: 'assistant', message: { role: 'model', parts } })]);
  expect(items).toEqual([{ type: 'vururi_thought', ...thought }, expect.anything()]);
  expect(items[1]?.type).toBe('tool_group');
});

test('a gap is marked before the record behind it', () => {
  const first = prompt('one');
  const second = prompt('two');
  // The gap names the record behind it, so the warning stands directly before the second prompt.
  const gaps = [{ childUuid: second.uuid, missingParentUuid: 'gone' }];
  const items = convertToHistoryItems({ messages: [first, second] }, CONFIG, gaps);
  expect(items.map(({ type }) => type)).toEqual(['user', 'warning', 'user']);
});

test('only the newest list of findings is shown', () => {
  const findings = { type: 'findings', findings: [] };
  // Both turns use the same tool name without ids. The first call is closed by its own result
  // before the second one opens, so each list reaches its own row, and then the older one gives
  // way to the notice.
  const turn = () => [calls('report'), result('report', findings)];
  const displays = convert([...turn(), ...turn()]).flatMap(item =>
    item.type === 'tool_group' ? item.tools.map(({ resultDisplay }) => resultDisplay) : [],
  );
  expect(displays).toEqual([SUPERSEDED_FINDINGS_NOTICE, findings]);
});

test('ids rise from the given time on', () => {
  const messages = Array.from({ length: 3 }, () => prompt('x'));
  const conversation = { sessionId: 's', startTime: '', messages };
  const items = buildResumedHistoryItems({ conversation }, CONFIG, 100);
  expect(items.map(({ id }) => id)).toEqual([101, 102, 103]);
});

// An error names the files in brackets, or the word "files" if there are none, and a message of
// its own is shown as it is. The last case also passes if no call is described at all.
test.each([
  [{ status: 'error', filesRead: ['a.txt', 'b.txt'] }, 'Error reading files (a.txt, b.txt)'],
  [{ status: 'error', filesRead: [] }, 'Error reading files (files)'],
  [{ status: 'error', message: 'No such file' }, 'No such file'],
  [{ status: 'success', filesRead: [] }, undefined],
])('the mention %o', (payload, resultDisplay) => {
  expect(describeAtCommand(payload, () => 'id')[0]?.resultDisplay).toBe(resultDisplay);
});

// Id 6 is the summary, one above the last entry. With one prompt to preview, the list begins at id
// 3, because "/help" was not sent to the model and does not count. Two prompts already reach back
// to id 1, so nothing is hidden and no summary is added; -1 shows everything, too.
test.each([
  [false, 0, [1, 2, 3, 4, 5]],
  [true, -1, [1, 2, 3, 4, 5]],
  [true, 0, [6]],
  [true, 1, [3, 4, 5, 6]],
  [true, 2, [1, 2, 3, 4, 5]],
  [true, 9, [1, 2, 3, 4, 5]],
])('collapsed: %s with %i prompts', (collapses, previewCount, ids) => {
  const items: HistoryItem[] = [
    { id: 1, type: 'user', text: 'a' },
    { id: 2, type: 'vururi', text: 'b' },
    { id: 3, type: 'user', text: 'c' },
    { id: 4, type: 'vururi', text: 'd' },
    { id: 5, type: 'user', text: '/help', sentToModel: false },
  ];
  const shown = applyCollapsePolicyAndSummary(items, collapses, previewCount);
  expect(shown.map(({ id }) => id)).toEqual(ids);
});

test('a very long conversation is shown from near its end on', () => {
  const items = Array.from(
    { length: 1000 },
    (_, id): HistoryItem => ({ type: 'user', text: 'x', id }),
  );
  const shown = keepNewestItems(items);
  expect(shown.at(-1)).toBe(items.at(-1));
  expect(shown.length).toBeLessThan(items.length);
  // The notice is itself one of the shown entries, hence the 1: were 201 shown, 200 of them would
  // be old ones and 800 hidden.
  const hidden = items.length - shown.length + 1;
  expect(shown[0]).toMatchObject({ type: 'info', text: expect.stringContaining(`${hidden}`) });
  // The notice needs an id that none of the kept entries has.
  expect(new Set(shown.map(({ id }) => id)).size).toBe(shown.length);
  expect(keepNewestItems(items.slice(0, 100))).toHaveLength(100);
});

test('a goal that never becomes ready does not hold up the interface', async () => {
  // This promise never settles, so only the timeout can end the wait, with false. A goal store
  // that is unavailable, known by the name of its error, counts as ready, while any other error
  // reaches the caller.
  const never = { getGoalRuntimeReady: () => new Promise<undefined>(() => {}) };
  expect(await waitForGoalRuntime(never, { timeoutMs: 20 })).toBe(false);
  const unavailable = Object.assign(new Error('x'), { name: 'GoalPersistenceUnavailableError' });
  const failing = (error: Error) => ({ getGoalRuntimeReady: () => Promise.reject(error) });
  expect(await waitForGoalRuntime(failing(unavailable))).toBe(true);
  await expect(waitForGoalRuntime(failing(new Error('broken')))).rejects.toThrow('broken');
});
