/*
 * Sends hand-made chat records through the whole export, from replay to finished document, and
 * compares the blocks that a reader would see. `record` makes the records and `exportRecords` runs
 * both stages under real permission rules. The cases are mostly about what must stay out:
 * mentioned files, forbidden files, full file contents and unneeded arguments. The last table
 * checks that damaged records don't take their neighbours with them.
 */
import { tmpdir } from 'node:os';
import { Config } from '@tarn-code/core/config/config';
import { PermissionManager } from '@tarn-code/core/permissions/permissionManager';
import type { ChatRecord } from '@tarn-code/core/sessions/records/chatRecord';
import { createResumedSessionData } from '@tarn-code/core/sessions/store/sessionLoading';
import { expect, test } from 'vitest';
import { collectSessionData } from './collectSessionData.ts';
import { createExportTranscriptDocumentV1 } from './document/buildDocument.ts';

const PNG = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk';
/**
 * Runs on through all tests, so no two records share a uuid. The export looks up notices, gaps and
 * refusals by it.
 */
let count = 0;
/**
 * Only the fields that the export reads are filled in, hence the cast. `more` is spread last and
 * can replace any of them.
 */
const record = (type: ChatRecord['type'], parts: object[], more: object = {}) =>
  ({
    uuid: `r${++count}`,
    type,
    timestamp: '2026-01-01T00:00:00Z',
    cwd: '',
    message: { parts },
    ...more,
  }) as unknown as ChatRecord;

async function exportRecords(...messages: ChatRecord[]) {
  const conversation = { sessionId: 's', startTime: '2026-01-01T00:00:00Z', messages };
  // The rule is a real one, so the tests also cover how a shell command is matched against a rule
  // for reading.
  const rules = new Config({ targetDir: tmpdir(), permissionsDeny: ['Read(.env)'] });
  rules.permissionManager = new PermissionManager(rules);
  const config = {
    getToolRegistry: () => undefined,
    getChannel: () => undefined,
    getPermissionManager: () => rules.getPermissionManager(),
    getTargetDir: () => rules.getTargetDir(),
  };
  const session = await collectSessionData(conversation, config);
  const document = await createExportTranscriptDocumentV1(session);
  // The time is taken off so that the expected blocks need not repeat it.
  return document.blocks.map(({ time: _time, ...block }) => block);
}

test('a prompt is what was typed, with its pictures and without the files that it mentions', async () => {
  const inlineData = { mimeType: 'image/png', data: PNG };
  const svg = { mimeType: 'image/svg+xml', data: 'PHN2ZyBvbmxvYWQ9ImFsZXJ0KDEpIi8+' };
  // The second text stands for a file that was added to the prompt for the model. `displayText`
  // holds only what was typed, and that is what the export must show.
  const parts = [{ text: 'see @a.png' }, { text: 'Content from a.txt: private' }, { inlineData }];
  const systemPayload = { displayText: 'see @a.png' };
  expect(
    await exportRecords(
      record('user', [...parts, { inlineData: svg }], { systemPayload }),
      record('user', [{ inlineData }]),
    ),
  ).toEqual([
    { kind: 'user', text: 'see @a.png' },
    { kind: 'image', label: 'image/png, 1 KB', mimeType: 'image/png', data: PNG },
    { kind: 'image', label: 'image/svg+xml, 1 KB' },
    { kind: 'image', label: 'image/png, 1 KB', mimeType: 'image/png', data: PNG },
  ]);
});

// The rule denies reading `.env`, whichever tool does it: `cat .env` in a shell is held back like
// `read_file`, while `cat notes` with the same output is shown.
test.each([
  ['read_file', { file_path: '.env' }, false],
  ['run_shell_command', { command: 'cat .env' }, false],
  ['run_shell_command', { command: 'cat notes' }, true],
])('what %s %j has shown is in the export: %s', async (name, args, isShown) => {
  const functionResponse = { id: 'c', name, response: { output: 'HOST=there' } };
  const blocks = await exportRecords(
    record('assistant', [{ functionCall: { id: 'c', name, args } }]),
    record('tool_result', [{ functionResponse }], {
      toolCallResult: { callId: 'c', status: 'success', resultDisplay: 'HOST=there' },
    }),
  );
  // The whole document is searched as text, so the output is found in whatever field it might turn
  // up.
  expect(JSON.stringify(blocks).includes('HOST=there')).toBe(isShown);
  expect(JSON.stringify(blocks).includes('forbids to read it')).toBe(!isShown);
});

test('what the user ran himself, and what he refused', async () => {
  // The first item gives the command, without its exclamation mark and with the home folder
  // replaced; the tool group gives the output.
  const outputHistoryItems = [
    { type: 'user', text: '!ls /home/ann' },
    { type: 'tool_group', tools: [{ resultDisplay: 'a.txt' }] },
  ];
  // Only the command is expected in the block, so the extra argument shows whether raw arguments
  // leak.
  const call = { id: 'c', name: 'run_shell_command', args: { command: 'rm x', api: 'hidden' } };
  const refused = { callId: 'c', status: 'cancelled', executionStatus: 'not_started' };
  // The result record says only that the call was cancelled. This later event has the same call id
  // and turns the outcome into `rejected`.
  const uiEvent = { call_id: 'c', decision: 'reject' };
  expect(
    await exportRecords(
      record('system', [], { subtype: 'slash_command', systemPayload: { outputHistoryItems } }),
      record('assistant', [{ functionCall: call }]),
      record('tool_result', [{ functionResponse: { id: 'c', response: { error: 'No, y' } } }], {
        toolCallResult: refused,
      }),
      record('system', [], { subtype: 'ui_telemetry', systemPayload: { uiEvent } }),
    ),
  ).toEqual([
    { kind: 'shell', command: 'ls [home]', output: 'a.txt' },
    {
      kind: 'permission',
      title: 'run_shell_command',
      outcome: 'rejected',
      input: { kind: 'command', command: 'rm x' },
      result: { kind: 'text', text: 'No, y' },
    },
  ]);
});

test('of a changed file only the changes are told, also when the session has kept no more', async () => {
  const fileDiff = 'Index: /home/ann/a.ts\n--- a.ts\n+++ a.ts\n@@ -9,1 +9,1 @@\n-old\n+new\n';
  // The full contents are there to be noticed if they leak. Only the patch may be shown, and
  // without its header, which names a folder.
  const display = { fileName: 'a.ts', fileDiff, originalContent: 'private', newContent: 'private' };
  const kept = { ...display, truncatedForSession: true, fileDiffTruncated: false };
  const edit = (resultDisplay: object) => [
    record('assistant', [{ functionCall: { id: 'e', name: 'edit', args: {} } }]),
    record('tool_result', [{ functionResponse: { id: 'e', response: { output: 'Done' } } }], {
      toolCallResult: { callId: 'e', status: 'success', resultDisplay },
    }),
  ];
  // There is no `result` here: once a completed call has diffs, its text `Done` is left out.
  const block = {
    kind: 'tool',
    title: 'edit',
    toolKind: 'other',
    status: 'completed',
    diffs: [{ path: 'a.ts', patch: '@@ -9,1 +9,1 @@\n-old\n+new' }],
  };
  expect(await exportRecords(...edit(display), ...edit(kept))).toEqual([block, block]);
});

// Each row overwrites fields of the first record with values of the wrong type; the second record
// is intact.
test.each([
  { message: { role: 'model', parts: [{ text: 5 }] } },
  { message: { role: 'user', parts: [{ inlineData: { mimeType: [], data: 'x' } }] } },
  { message: { role: 'model', parts: [{ functionCall: { name: {} } }] } },
  { type: 'tool_result', toolCallResult: { callId: 7, error: { message: [] }, artifacts: 'x' } },
  { cwd: 3, model: {}, gitBranch: [] },
])('one damaged record never costs the export: %j', async damage => {
  const base = { sessionId: 's', type: 'assistant', timestamp: '2026-01-01T00:00:00Z' };
  const message = { role: 'model', parts: [{ text: 'Kept' }] };
  // The records go through the loader of resumed sessions first, as `b` hangs on `a` by its parent
  // and must survive the damage there too.
  const session = createResumedSessionData('s', [
    { ...base, uuid: 'a', parentUuid: null, ...damage },
    { ...base, uuid: 'b', parentUuid: 'a', message },
  ]);
  // Asks only that the intact record is present, and leaves open what becomes of the damaged one.
  expect(await exportRecords(...(session?.conversation.messages ?? []))).toContainEqual({
    kind: 'assistant',
    text: 'Kept',
  });
});
