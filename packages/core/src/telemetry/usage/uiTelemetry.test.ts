/*
 * Drives the telemetry service with made-up events and compares its two kinds of records, the one
 * for the process and those for sessions. The first tests cover counting, odd names and ignored
 * events. The later ones follow a session through its end, a replay and an abandoned switch, where
 * the process figures must neither lose a share nor count it twice.
 */
import { beforeEach, expect, type Mock, test, vi } from 'vitest';
import { getDecisionFromOutcome } from '../decisions.ts';
import { EVENT_API_ERROR, EVENT_API_RESPONSE, EVENT_TOOL_CALL } from '../events/eventNames.ts';
import type { UiTelemetryEvent } from './sessionMetrics.ts';
import { computeSessionStats } from './sessionStats.ts';
import { UiTelemetryService } from './uiTelemetry.ts';

let service: UiTelemetryService;
let updates: Mock<() => void>;

beforeEach(() => {
  // A new service for each test, because ended sessions are remembered and would swallow later
  // events with the same id.
  service = new UiTelemetryService();
  updates = vi.fn();
  service.on('update', updates);
});

function event(name: string, fields: Partial<UiTelemetryEvent> = {}): UiTelemetryEvent {
  return { 'event.name': name, 'event.timestamp': '2026-01-01T00:00:00.000Z', ...fields };
}

const response = event(EVENT_API_RESPONSE, {
  model: 'm1',
  duration_ms: 1_000,
  ttft_ms: 200,
  input_token_count: 100,
  output_token_count: 40,
  cached_content_token_count: 60,
  thoughts_token_count: 5,
});
const toolCall = event(EVENT_TOOL_CALL, {
  function_name: 'edit',
  success: true,
  duration_ms: 3,
  decision: 'accept',
  metadata: { model_added_lines: 4 },
});

test('counts answers by model, source and run, and what the statistics show of them', () => {
  service.addEvent(response, 's1');
  service.addEvent({ ...response, subagent_name: 'explore', input_token_count: 7 }, 's1');
  service.addEvent(event(EVENT_API_ERROR, { model: 'm1', duration_ms: 10 }), 's1');
  service.addEvent(toolCall, 's1');

  const metrics = service.getMetrics();
  // The failed request counts for main too, so latency is 1,000 + 1,000 + 10. The totals are 100 +
  // 40 + 5 and 7 + 40 + 5; cached tokens aren't added again.
  expect(metrics.models['m1']).toMatchObject({
    api: { totalRequests: 3, totalErrors: 1, totalLatencyMs: 2_010 },
    tokens: { prompt: 107, candidates: 80, cached: 120, thoughts: 10, total: 145 + 52 },
    bySource: { main: { api: { totalRequests: 2 } }, explore: { api: { totalRequests: 1 } } },
  });
  // The error has no time to first token and stays out. Each answer generated for 1,000 - 200 =
  // 800 ms.
  expect(metrics.generation).toEqual({
    timedRequests: 2,
    totalTtftMs: 400,
    totalGenerationDurationMs: 1_600,
    totalThroughputOutputTokens: 80,
    last: { model: 'm1', ttftMs: 200, generationDurationMs: 800, outputTokens: 40 },
  });
  expect(metrics).not.toHaveProperty('sourceMetrics');
  // The key joins session and subagent. The service passes the session id only when it counts for
  // the session's own record.
  expect(service.getSessionMetrics('s1')?.sourceMeta).toEqual({
    's1#explore': { name: 'explore', type: 'explore' },
  });
  expect(computeSessionStats(metrics)).toMatchObject({
    totalPromptTokens: 107,
    totalCachedTokens: 120,
    totalErrors: 1,
    totalToolCalls: 1,
    totalLinesAdded: 4,
  });
  // The subagent's smaller request must not shrink what the footer shows.
  expect(service.getLastPromptTokenCount()).toBe(100);
  expect(service.getLastCachedContentTokenCount()).toBe(60);
  expect(updates).toHaveBeenCalledTimes(4);
});

test('names of built-in members are names like any other, also in JSON and after a restore', () => {
  service.restoreFromReplaySnapshot(service.snapshotForReplay('s1'));
  // On an ordinary object the first name would find an inherited member and the second would reach
  // the prototype.
  for (const name of ['constructor', '__proto__']) {
    service.recordSkillInvocation(name, true, 's1');
    service.addEvent({ ...toolCall, function_name: name }, 's1');
  }
  // The copies made by snapshot and restore must keep such names as well and go on counting them,
  // so the next call makes 2.
  service.restoreFromReplaySnapshot(service.snapshotForReplay('s1'));
  service.addEvent({ ...toolCall, function_name: '__proto__' }, 's1');

  const { tools, skills } = JSON.parse(JSON.stringify(service.getMetrics()));
  expect(Object.entries(tools.byName)).toMatchObject([
    ['constructor', { count: 1 }],
    ['__proto__', { count: 2 }],
  ]);
  expect(Object.keys(skills.byName)).toEqual(['constructor', '__proto__']);
});

test('other events change nothing', () => {
  const before = JSON.stringify(service.getMetrics());
  // The service returns before it opens a session, so not even an empty record appears.
  service.addEvent(event('tarn-code.api_cancel', { model: 'm1' }), 's1');
  expect(JSON.stringify(service.getMetrics())).toBe(before);
  expect(service.getSessionMetrics('s1')).toBeUndefined();
  expect(updates).not.toHaveBeenCalled();
});

test('an ended session only counts for the process, until it is forgotten', () => {
  service.addEvent(toolCall, 's1');
  // Forgets the update of the event above, so the check below is about the removal alone.
  updates.mockClear();
  service.removeSession('s1');
  expect(updates).not.toHaveBeenCalled();

  service.addEvent(toolCall, 's1');
  expect(service.getSessionMetrics('s1')).toBeUndefined();
  expect(service.getMetrics().tools.totalCalls).toBe(2);

  // The service remembers 1,000 ended sessions. With these, s1 is the oldest of 1,001 and drops
  // out, so its next event opens a new record that starts at 1.
  for (let session = 0; session < 1_000; session++) service.removeSession(`other-${session}`);
  service.addEvent(toolCall, 's1');
  expect(service.getSessionMetrics('s1')?.tools.totalCalls).toBe(1);
});

test('loading a session again counts its events once', () => {
  // The reset takes the old share out of the process figures before the events add it again.
  const replay = () => {
    service.resetSession('s1');
    for (const recorded of [response, toolCall]) service.addEvent(recorded, 's1');
  };
  service.addEvent({ ...response, model: 'm2' }, 's2');
  replay();
  // A replay brings back no skill calls, so resetSession has to keep this one.
  service.recordSkillInvocation('review', true, 's1');
  // getMetrics hands out the live record, which would change along with the replays.
  const once = structuredClone(service.getMetrics());

  // The first replay finds the old share among the ended sessions, the second among the open ones.
  service.removeSession('s1');
  replay();
  replay();
  expect(service.getMetrics()).toEqual(once);
  expect(service.getSessionMetrics('s1')?.skills?.totalCalls).toBe(1);

  service.resetSession('s1');
  // A model whose figures came from s1 alone disappears instead of staying with zeros.
  expect(Object.keys(service.getMetrics().models)).toEqual(['m2']);
  expect(service.getMetrics().tools).toMatchObject({ totalCalls: 0, byName: {} });
});

test('an abandoned switch of sessions leaves everything as it was', () => {
  service.addEvent(response, 'old');
  // The session to be loaded has ended before, and the restore has to bring back that state too.
  service.removeSession('new');
  const snapshot = service.snapshotForReplay('new', 'old');
  const before = structuredClone(service.getMetrics());

  service.resetSession('new');
  // Sets the last prompt count to 5, which the restore must turn back to 100.
  service.addEvent({ ...response, input_token_count: 5 }, 'new');
  service.removeSession('old');
  // Isn't part of the snapshot. Its call vanishes from the process figures, which are replaced as
  // a whole, but stays in its own record.
  service.addEvent(toolCall, 'bystander');
  service.restoreFromReplaySnapshot(snapshot);

  expect(service.getMetrics()).toEqual(before);
  expect(service.getSessionMetrics('old')?.models).toHaveProperty('m1');
  expect(service.getSessionMetrics('bystander')?.tools.totalCalls).toBe(1);
  expect(service.getLastPromptTokenCount()).toBe(100);
  // Counts only for the process, which shows that the session is closed again.
  service.addEvent(toolCall, 'new');
  expect(service.getSessionMetrics('new')).toBeUndefined();
});

test.each([
  ['proceed_once', 'accept'],
  ['restore_previous', 'accept'],
  ['proceed_always_project', 'auto_accept'],
  ['modify_with_editor', 'modify'],
  ['cancel', 'reject'],
] as const)('%s counts as %s', (outcome, decision) => {
  expect(getDecisionFromOutcome(outcome)).toBe(decision);
});
