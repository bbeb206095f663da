/*
 * Runs the log functions against an export that keeps what it is given, and compares the kept
 * records and metrics with what each event should yield. The table covers body and attributes
 * event by event; the tests after it cover text that must stay private, the statistics, the
 * transcript, failures of the export and the normalising of tool calls. Each test starts with a
 * fresh export and reset UI statistics, while the home directory and the two sessions are shared
 * by all.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { runExitCleanup } from '../runtime/exitCleanup.ts';
import { makeArenaSessionEndedEvent } from './events/arenaEvents.ts';
import {
  ApiCancelEvent,
  ApiErrorEvent,
  ApiRequestEvent,
  ApiResponseEvent,
  ApiRetryEvent,
  ConversationFinishedEvent,
  UserPromptEvent,
} from './events/conversationEvents.ts';
import { AuthEvent } from './events/interfaceEvents.ts';
import { MemoryExtractEvent } from './events/memoryEvents.ts';
import {
  FileOperationEvent,
  LoopDetectedEvent,
  RepeatedToolFailureGuardEvent,
  ToolCallEvent,
} from './events/toolEvents.ts';
import * as log from './loggers.ts';
import * as requests from './modelRequestLoggers.ts';
import { setTelemetryExport } from './sdk/telemetrySdk.ts';
import { createKeepingExport, createTestSession, type KeptTelemetry } from './testSession.ts';
import { apiActivityTracker } from './usage/apiActivityTracker.ts';
import type { UiTelemetryEvent } from './usage/sessionMetrics.ts';
import { uiTelemetryService } from './usage/uiTelemetry.ts';

/**
 * The cases that expect a text to be absent use this session and depend on prompt logging being
 * off in it; `talkative` is its counterpart with logging on.
 */
const config = createTestSession();
const talkative = createTestSession({ getTelemetryLogPromptsEnabled: () => true });
let home: string;
let kept: KeptTelemetry;

beforeAll(() => {
  home = mkdtempSync(join(tmpdir(), 'tarn-loggers-'));
  vi.stubEnv('TARN_HOME', home);
});

// A new export for each test keeps `kept.records` down to what that test reported, which the exact
// comparisons below rely on. The activity tracker is not reset here, so its test has to drain it.
beforeEach(() => {
  const installed = createKeepingExport();
  kept = installed.kept;
  setTelemetryExport(installed.sdk);
  uiTelemetryService.reset();
});

// The exit cleanup is awaited while the home directory still exists and TARN_HOME still points to
// it. Only then are the variable restored and the directory removed.
afterAll(async () => {
  setTelemetryExport(undefined);
  await runExitCleanup();
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

/**
 * Only the topics vary. An empty list is expected as '' in the attributes and as 'none' in the
 * body.
 */
const extraction = (touched_topics: string[]) =>
  new MemoryExtractEvent({
    trigger: 'auto',
    status: 'done',
    patches_count: 2,
    touched_topics,
    duration_ms: 5,
  });

/** Each with the body, with attributes that must be there, and with some that must not. */
test.each<[() => void, string, Record<string, unknown>, string[]]>([
  [
    () => log.logUserPrompt(config, new UserPromptEvent(6, 'p1', '', 'secret', '')),
    'User prompt. Length: 6.',
    { 'event.name': 'tarn-code.user_prompt', prompt_length: 6, 'session.id': 'session-1' },
    ['prompt', 'auth_type', 'model'],
  ],
  [
    () => log.logFileOperation(config, new FileOperationEvent('write_file', 'create', 0)),
    'File operation: create. Lines: 0.',
    { tool_name: 'write_file' },
    ['lines', 'mimetype'],
  ],
  [
    () => requests.logApiRequest(config, new ApiRequestEvent('m1', 'p1'), 'session-2'),
    'API request to m1.',
    { 'session.id': 'session-2' },
    ['request_text'],
  ],
  [
    () => requests.logApiRequest(config, new ApiRequestEvent('m1', 'p1'), ''),
    'API request to m1.',
    { 'session.id': 'session-1' },
    [],
  ],
  [
    () => requests.logApiCancel(config, new ApiCancelEvent('m1', 'p1')),
    'API request cancelled for m1.',
    { model: 'm1', model_name: 'm1' },
    [],
  ],
  [
    () =>
      requests.logApiRetry(
        config,
        new ApiRetryEvent({ model: 'm1', attempt_number: 2, retry_delay_ms: 10 }),
      ),
    'API retry attempt 2 for m1 (status unknown).',
    {},
    [],
  ],
  [
    () => log.logAuth(talkative, new AuthEvent('openai', 'manual', 'error', 'bad key')),
    'Auth event: manual error for openai',
    { error_message: 'bad key', 'error.message': 'bad key' },
    [],
  ],
  [
    () => log.logAuth(config, new AuthEvent('openai', 'manual', 'error', 'bad key')),
    'Auth event: manual error for openai',
    { status: 'error' },
    ['error_message', 'error.message'],
  ],
  [
    () =>
      log.logArenaSessionEnded(
        config,
        makeArenaSessionEndedEvent({
          arena_session_id: 'a',
          status: 'cancelled',
          duration_ms: 1,
          agent_count: 2,
          completed_agents: 0,
          failed_agents: 0,
          cancelled_agents: 2,
        }),
      ),
    'Arena session ended: cancelled.',
    {},
    ['winner_model_id'],
  ],
  [
    () => log.logMemoryExtract(config, extraction([])),
    'Memory extract: done. Patches: 2. Topics: none.',
    { touched_topics: '', 'event.name': 'tarn-code.memory.extract' },
    ['skipped_reason'],
  ],
  [
    () => log.logConversationFinishedEvent(config, new ConversationFinishedEvent('yolo', 4)),
    'Conversation finished.',
    {
      'event.name': 'tarn-code.conversation_finished',
      event_name: 'conversation_finished',
      approvalMode: 'yolo',
      turnCount: 4,
    },
    [],
  ],
  [
    () => log.logLoopDetected(config, new LoopDetectedEvent('read_file_loop', 'p1')),
    'Loop detected. Type: read_file_loop.',
    { 'event.name': 'loop_detected' },
    [],
  ],
])('%#: %s', (report, body, attributes, absent) => {
  report();
  // The list is compared as a whole, so a second record would fail the case, while the attributes
  // may hold more than those named.
  expect(kept.records).toEqual([{ body, attributes: expect.objectContaining(attributes) }]);
  // The name is passed as a path of one step. As a plain string, 'error.message' would be searched
  // for as `message` inside `error`, and the check would pass even with the dotted key present.
  for (const name of absent) expect(kept.records[0]!.attributes).not.toHaveProperty([name]);
});

test('no text of a conversation is exported while prompt logging is off', () => {
  const report = (mayLogPrompts: boolean) => {
    const session = createTestSession({ getTelemetryLogPromptsEnabled: () => mayLogPrompts });
    log.logUserPrompt(session, new UserPromptEvent(6, 'p1', 'openai', 'MARKER'));
    const failure = { status: 'error', error: 'No file MARKER' } as const;
    log.logToolCall(session, toolCall({ ...failure, function_args: { content: 'MARKER' } }));
    // Splitting at the marker gives one piece more than there are occurrences, hence the minus 1.
    // Counting in the serialised whole also finds the marker in bodies and metrics.
    return JSON.stringify(kept).split('MARKER').length - 1;
  };
  // Both runs write to the same `kept`, so the silent one has to come first. The 3 are then the
  // prompt, the tool's arguments and its error.
  expect(report(false)).toBe(0);
  expect(report(true)).toBe(3);
});

test('a tool call is counted, recorded for the next start and measured', () => {
  const recorded: UiTelemetryEvent[] = [];
  const session = createTestSession({
    getChatRecordingService: () => ({
      recordUiTelemetryEvent: event => void recorded.push(event),
    }),
  });
  // The same text stands in both fields, so a single search shows that neither of them reaches the
  // recording.
  const texts = { function_args: { content: 'long text' }, error: 'long text' };
  log.logToolCall(session, toolCall({ ...texts, status: 'error' }));

  expect(uiTelemetryService.getMetrics().tools.byName['read_file']).toMatchObject({ fail: 1 });
  expect(uiTelemetryService.getSessionMetrics('session-1')?.tools.totalCalls).toBe(1);
  expect(recorded).toEqual([
    expect.objectContaining({ 'event.name': 'tarn-code.tool_call', function_name: 'read_file' }),
  ]);
  expect(JSON.stringify(recorded)).not.toContain('long text');
  // The 7 is the duration that `toolCall` fills in; it is the measured value, and the other fields
  // describe it.
  expect(kept.metrics).toEqual([
    ['toolCall', 7, { function_name: 'read_file', success: false, status: 'error' }],
  ]);
});

test('requests of a subagent are counted under their run', () => {
  const usage = { promptTokenCount: 10, candidatesTokenCount: 2 };
  const subagent = { id: 'run-1', type: 'explore', taskName: 'Find the tests' };
  // The third argument replaces the session of `config`, so the figures are looked up under
  // 'session-2' below.
  requests.logApiResponse(
    config,
    new ApiResponseEvent('r1', 'm1', 50, 'p1', 'openai', usage, 'text', 'explorer'),
    'session-2',
    subagent,
  );
  const failure = {
    model: 'm1',
    durationMs: 5,
    promptId: 'p1',
    errorMessage: 'no',
    errorType: 'E',
  };
  requests.logApiError(config, new ApiErrorEvent(failure), 'session-2', subagent);

  const metrics = uiTelemetryService.getSessionMetrics('session-2');
  expect(metrics?.sourceMeta).toEqual({ 'run-1': { name: 'Find the tests', type: 'explore' } });
  // The answer and the failure both count as requests, which makes 2, of which 1 is an error.
  expect(metrics?.sourceMetrics?.['run-1']?.api).toMatchObject({
    totalRequests: 2,
    totalErrors: 1,
  });
  // The first drain compares only the errors. The second shows that draining also sets the
  // counters back to zero.
  expect(apiActivityTracker.drain()).toMatchObject({ errors: 1 });
  expect(apiActivityTracker.drain()).toEqual({ errors: 0, retries: 0 });
});

test('a call is kept in the transcript, a cancelled request is not', () => {
  const recordUiTelemetryEvent = vi.fn();
  const session = createTestSession({
    getChatRecordingService: () => ({ recordUiTelemetryEvent }),
  });
  // The cancelled request goes first; had it been recorded, the exact list of calls below would
  // have two entries.
  requests.logApiCancel(session, new ApiCancelEvent('m1', 'p1'));
  log.logToolCall(session, toolCall({}));
  expect(recordUiTelemetryEvent.mock.calls).toEqual([
    [expect.objectContaining({ 'event.name': 'tarn-code.tool_call', call_id: 'c1' })],
  ]);
});

test('a failing export does not stop the guard, and its figures are still taken', () => {
  // This `kept` hides the outer one on purpose: the metrics functions copied from this export
  // write to it, and only `emit` is replaced.
  const { sdk, kept } = createKeepingExport();
  setTelemetryExport({
    ...sdk,
    emit: () => {
      throw new Error('export is broken');
    },
  });
  log.logRepeatedToolFailureGuard(
    new RepeatedToolFailureGuardEvent({
      prompt_id: 'p1',
      route: 'main',
      mode: 'advise',
      phase_before: 'idle',
      phase_after: 'advised',
      decision: 'advise',
      failure_count_bucket: '3',
      batch_count_bucket: '1',
      candidate_ordinal: 1,
      execution_error_type: 'E',
    }),
  );
  expect(kept.metrics).toEqual([['guard', expect.objectContaining({ decision: 'advise' })]]);
  // The error type is part of the event but must not become a label of the metric.
  expect(kept.metrics[0]![1]).not.toHaveProperty('execution_error_type');
});

// Blank names and types get a substitute, but a name with text in it keeps its spaces. An error on
// a cancelled call is dropped, as it contradicts the status.
test.each([
  [{ function_name: ' ' }, { function_name: 'unknown_tool' }],
  [{ function_name: ' grep ' }, { function_name: ' grep ' }],
  [
    { status: 'error', error: 'no', error_type: ' ' },
    { success: false, error_type: 'unknown' },
  ],
  [{ status: 'cancelled', error: 'no', error_type: 'E' }, { success: false }],
  [{ execution_status: undefined }, { execution_status: 'unknown' }],
] as const)('a tool call with %o is normalised', (given, expected) => {
  const record = toolCall(given);
  // A deep copy taken beforehand shows whether normalising changed the given record, nested values
  // included. Both sides are spread, so that plain fields are compared.
  const before = structuredClone({ ...record });
  const normalised = log.normalizeToolCallEvent(record);
  expect(normalised).toMatchObject(expected);
  // The key itself has to be gone, not merely undefined, and `in` tells the two apart.
  expect('error' in normalised).toBe(normalised.status === 'error');
  expect({ ...record }).toEqual(before);
});

/**
 * The given fields come last and win over the defaults, even when undefined: that is how
 * `execution_status: undefined` removes 'completed'.
 */
function toolCall(fields: Partial<ConstructorParameters<typeof ToolCallEvent>[0]>): ToolCallEvent {
  return new ToolCallEvent({
    call_id: 'c1',
    prompt_id: 'p1',
    function_name: 'read_file',
    duration_ms: 7,
    status: 'success',
    execution_status: 'completed',
    ...fields,
  });
}
