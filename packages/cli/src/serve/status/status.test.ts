/*
 * Pins the arithmetic and the edge cases behind the status answer: memory pressure, the budget of
 * tool servers, the collecting of sections and the share of the processor. The functions are
 * called directly with small made-up readings, so no daemon or agent is needed.
 */
import { expect, test } from 'vitest';
import { computeCpuPercent } from '../../runtime/cpuPercent.ts';
import { computeDaemonMemoryPressure } from './memoryPressure.ts';
import {
  collectSection,
  inspectMcpBudget,
  pushFullIssues,
  type StatusIssue,
} from './statusSections.ts';

// The second row has resident memory but no known total, so the heap decides. The third is a tie
// at the critical threshold, which goes to `rss`.
test.each([
  [{ rssBytes: 600, availableBytes: 1000, heapUsedBytes: 100 }, ['rss', 'normal', 0.6]],
  [{ rssBytes: 600, availableBytes: 0, heapUsedBytes: 800 }, ['heap', 'elevated', 0.8]],
  [{ rssBytes: 900, availableBytes: 1000, heapUsedBytes: 900 }, ['rss', 'critical', 0.9]],
  [{ rssBytes: -1, availableBytes: 1000, heapUsedBytes: Number.NaN }, ['unknown', 'normal', 0]],
])('%j presses %j', (readings, expected) => {
  // The fixed heap limit keeps the result independent of the process that runs the tests.
  const pressure = computeDaemonMemoryPressure({ heapLimitBytes: 1000, ...readings });
  expect([pressure.source, pressure.level, pressure.ratio]).toEqual(expected);
});

// Three of four clients already warn, and a budget of 0 counts as none. One refused client means
// `exhausted` even at 0 of 9, and a server disabled for the budget outweighs a cell that merely
// warns.
test.each<[unknown, string | undefined]>([
  [{ clientCount: 3, clientBudget: 4 }, 'warning'],
  [{ clientCount: 4, clientBudget: 4 }, 'exhausted'],
  [{ clientCount: 4, clientBudget: 0 }, undefined],
  [{ clientCount: 0, clientBudget: 9, servers: [{ budgets: [{ refusedCount: 1 }] }] }, 'exhausted'],
  [
    { cells: [{ kind: 'mcp_budget', status: 'warning' }, { disabledReason: 'budget' }] },
    'exhausted',
  ],
  [['no record'], undefined],
])('tool servers %j: %s', (data, expected) => {
  expect(inspectMcpBudget({ data })).toBe(expected);
});

test('a section that hangs or fails is told, and keeps no other from being shown', async () => {
  // A disabled server counts as disabled despite its error status, and the entry that is no record
  // still counts towards the total of 3.
  const servers = [{ disabled: true, status: 'error' }, { mcpStatus: 'connected' }, 'rubbish'];
  const [mcp, slow, broken, preflight] = await Promise.all([
    collectSection('mcp', async () => ({ initialized: true, servers })),
    collectSection('slow', () => new Promise(() => {}), 10),
    collectSection('broken', () => {
      // Thrown synchronously, before there is a promise, which `collectSection` has to catch too.
      throw new Error('no');
    }),
    collectSection('preflight', async () => ({ cells: [{ status: 'ok' }, { status: 'error' }] })),
  ]);
  const counts = { serversConnected: 1, serversErrored: 0, serversDisabled: 1, serversCount: 3 };
  expect(mcp).toMatchObject({ status: 'ok', summary: { initialized: true, ...counts } });
  expect([slow.error?.kind, broken.error]).toEqual(['timeout', { kind: 'error', message: 'no' }]);
  const issues: StatusIssue[] = [];
  // The section `mcp` is fine and must add no issue; `preflight` was read without trouble but
  // contains a failed cell.
  pushFullIssues(issues, { workspace: { mcp, slow, broken, preflight } });
  expect(issues.map(({ code, section }) => `${section}: ${code}`)).toEqual([
    'slow: workspace_status_unavailable',
    'broken: workspace_status_unavailable',
    'preflight: preflight_error',
  ]);
});

// Half a second of work in one second is 50 % of one core, but 500 / (1000 × 4) = 12.5 % of four.
// Three seconds on two cores would be 150 % and is capped at 100; a negative difference gives 0.
test.each([
  [500, 1, 50],
  [500, 4, 12.5],
  [3000, 2, 100],
  [-500, 1, 0],
])('%i ms of work in a second on %i cores: %s %%', (usedMs, cores, expected) => {
  // `process.cpuUsage()` counts in microseconds, hence the factor of 1,000 on the milliseconds
  // below.
  const before = { user: 1_000_000, system: 0 };
  const after = { user: 1_000_000 + usedMs * 1_000, system: 0 };
  expect(computeCpuPercent(before, after, 1_000, cores)).toBe(expected);
});
