/*
 * Checks the choice, order, limit and escaping of the listed background tasks through both
 * exported functions.
 */
import { expect, test } from 'vitest';
import { buildSubagentSnapshotPart, collectActiveSubagents } from './activeSubagents.ts';

const task = (id: number, more: object = {}) => ({
  id: `t${id}`,
  description: 'Look <here>\n now',
  status: 'running',
  startTime: id,
  kind: 'agent',
  isBackgrounded: true,
  ...more,
});

test('background agents that still work are listed, the newest of many', () => {
  // Each breaks just one condition of the filter.
  const others = [{ status: 'completed' }, { isBackgrounded: false }, { kind: 'shell' }];
  // The paused tasks come newest first, t11 to t1, so the expected order proves the sorting. With
  // ten shown, t1 is hidden and t2 follows the tag and the introduction.
  const tasks = [
    ...others.map((more, index) => task(90 + index, more)),
    ...Array.from({ length: 11 }, (_, index) => task(11 - index, { status: 'paused' })),
  ];
  const config = { getBackgroundTaskRegistry: () => ({ getAll: () => tasks }) };
  const subagents = collectActiveSubagents(config);
  const lines = buildSubagentSnapshotPart(subagents)?.text?.split('\n') ?? [];
  expect(lines[2]).toBe('- [paused] t2: Look &lt;here&gt; now');
  expect(lines.slice(11)).toEqual([
    '- [paused] t11: Look &lt;here&gt; now',
    '- (… and 1 older task not shown)',
    '</background-tasks>',
  ]);
});
