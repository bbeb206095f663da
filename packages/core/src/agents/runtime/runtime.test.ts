/*
 * Checks small helpers of the agent runtime with fixed inputs and outputs: text clean-up,
 * templates, allow lists, durations and statistics. The last test drives the delivery of approval
 * questions through a real emitter under fake timers, so its retries pass without waiting.
 */
import { getCpuTime } from '@tarn-code/testkit/conditions/cpuTime';
import { expect, test, vi } from 'vitest';
import type { WaitingToolCall } from '../../engine/scheduler/toolCallRecords.ts';
import { AgentStatistics, fmtDuration, formatCompact } from '../records/agentStatistics.ts';
import { AgentEventEmitter } from './agentEvents.ts';
import { stripClosedAnalysisBlocks } from './analysisBlocks.ts';
import { APPROVAL_DELIVERY_MAX_ATTEMPTS, ApprovalDeliveries } from './approvalDelivery.ts';
import { isAllowedByList, summarizeAllowList } from './executionAllowList.ts';
import { ContextState, templateString } from './promptTemplate.ts';

// Nested blocks go as one and leave a single space. An opening without its end stays, while a
// closed block inside it is still removed.
test.each([
  ['a<analysis>b</analysis>c', 'a c'],
  ['a<ANALYSIS x="1">b<analysis>c</analysis>d</analysis>e', 'a e'],
  ['a<analysis/>b</analysis>c', 'a b</analysis>c'],
  ['a<analysis>b<analysis>c</analysis>d', 'a<analysis>b d'],
  ['<analysiss>b</analysiss>', '<analysiss>b</analysiss>'],
])('of %s stays %s', (text, kept) => {
  expect(stripClosedAnalysisBlocks(text)).toBe(kept);
});

test('a model that only opens blocks costs no time', () => {
  // None of the 100,000 openings is ever closed, so a search that ran to the end of the text for
  // each of them would take quadratic time. CPU time is measured, as a busy machine would distort
  // the clock.
  const text = '<analysis>'.repeat(50_000) + '<analysis'.repeat(50_000);
  const start = getCpuTime();
  expect(stripClosedAnalysisBlocks(text)).toBe(text);
  expect(getCpuTime() - start).toBeLessThan(2_000);
});

test('a template names what it lacks, and leaves plain dollars alone', () => {
  const context = new ContextState({ user: 'Ann' });
  expect(templateString('${user} has $5 and $HOME', context)).toBe('Ann has $5 and $HOME');
  expect(() => templateString('${b} ${a} ${b} ${user}', context)).toThrow(
    'Missing context values for the following keys: b, a',
  );
});

const ofServer = (serverToolName: string) =>
  ({ serverName: 'github', serverToolName, asFullyQualifiedTool: () => {} }) as never;

// A bare server name covers all its tools, and a star works within a tool name or for all servers,
// but not within a server name. A lone `*` does not match `edit`.
test.each([
  [['mcp__github__read_*'], 'mcp__github__read_file', 'read_file', true],
  [['mcp__github__read_*'], 'mcp__github__write_file', 'write_file', false],
  [['mcp__github'], 'mcp__github__write_file', 'write_file', true],
  [['mcp__*'], 'mcp__github__x', 'x', true],
  [['mcp__git*'], 'mcp__github__x', 'x', false],
  [['edit'], 'edit', undefined, true],
  [['mcp__*', '*'], 'edit', undefined, false],
] as const)('with %j, %s may run: %s', (list, name, serverTool, isAllowed) => {
  const tool = serverTool === undefined ? undefined : ofServer(serverTool);
  expect(isAllowedByList(list, name, tool)).toBe(isAllowed);
});

test('a long list of allowed tools is told in short', () => {
  const names = Array.from({ length: 12 }, (_, index) => `t${index}`);
  expect(summarizeAllowList(names)).toMatch(/^"t0", .*"t9" \(\+2 more\)$/);
  // The cut falls at 300 characters: the opening quote, 296 letters and three dots.
  expect(summarizeAllowList(['x'.repeat(400)])).toMatch(/^"x{296}\.\.\. \(truncated\)$/);
});

// Below a minute the value is rounded to one decimal, so 59,999 ms show as 60.0s; above it, whole
// units are cut off, so 3,599,999 ms stay at 59m 59s.
test.each([
  [999, '999ms'],
  [59_999, '60.0s'],
  [60_000, '1m 0s'],
  [3_599_999, '59m 59s'],
  [3_600_000, '1h 0m'],
])('%i milliseconds are %s', (ms, text) => {
  expect(fmtDuration(ms)).toBe(text);
});

test('what the provider does not count is added up', () => {
  const stats = new AgentStatistics();
  stats.recordTokens(10, 5, 2, 100);
  // A negative count adds nothing: the total stays 10 + 5 + 2 = 17, without the 100.
  stats.recordTokens(-5, 0);
  expect(stats.getSummary()).toMatchObject({ totalTokens: 17, inputTokens: 10, successRate: 0 });
  expect(formatCompact(stats.getSummary(), 'x')).toContain('● Tool Usage: 0 calls\n');
  stats.recordToolCall('a', false, 10, 'broken');
  stats.recordToolCall('a', true, 30);
  const [usage] = stats.getSummary().toolUsage;
  // The average is (10 + 30) / 2 = 20, and the later success does not clear the last error.
  expect(usage).toMatchObject({ count: 2, averageDurationMs: 20, lastError: 'broken' });
});

test('a question reaches those who missed it, again and again, and nobody twice', () => {
  vi.useFakeTimers();
  vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  const emitter = new AgentEventEmitter();
  const good = vi.fn();
  const bad = vi.fn(() => {
    throw new Error('not now');
  });
  const settled = vi.fn();
  emitter.on('tool_waiting_approval', bad);
  emitter.on('tool_waiting_approval', good);
  emitter.on('tool_approval_settled', settled);
  const deliveries = new ApprovalDeliveries(emitter, 'a');
  const waiting = (callId: string) =>
    ({
      status: 'awaiting_approval',
      request: { callId, name: 'edit', args: {} },
      confirmationDetails: { onConfirm: async () => {} },
    }) as unknown as WaitingToolCall;
  // The failing listener is tried until the attempts run out; the good one must not hear the
  // question again on those retries.
  deliveries.update([waiting('1')]);
  vi.runAllTimers();
  expect([bad.mock.calls.length, good.mock.calls.length]).toEqual([
    APPROVAL_DELIVERY_MAX_ATTEMPTS,
    1,
  ]);
  // An answer ends the attempts.
  deliveries.update([waiting('2')]);
  deliveries.update([]);
  vi.runAllTimers();
  // The second question reaches `bad` once before it is withdrawn, which makes four calls with the
  // three before. Both questions are settled by dropping out of the list, the first when the
  // second replaces it.
  expect([bad.mock.calls.length, settled.mock.calls.length]).toEqual([4, 2]);
  vi.useRealTimers();
  vi.restoreAllMocks();
});
