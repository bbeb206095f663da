/*
 * Checks which of many background agents are kept and in which order.
 */
import { expect, test } from 'vitest';
import { retainAgentTasks } from './retainedAgents.ts';

test('of many agents those at work stay, and of the others the last ones', () => {
  const make = (status: 'running' | 'paused' | 'failed', count: number, startTime: number) =>
    Array.from({ length: count }, (_, index) => ({
      id: `${status}${String(index).padStart(2, '0')}`,
      status,
      startTime: startTime + index,
      // The first to start is the last to end.
      ...(status === 'failed' && { endTime: 1_000 - index }),
    }));
  const kept = retainAgentTasks([
    ...make('failed', 34, 300),
    ...make('running', 40, 200),
    ...make('paused', 33, 100),
  ]).map(({ id }) => id);
  expect(kept).toHaveLength(40 + 32 + 32);
  // Paused agents have no end, so their start counts: `paused00` is oldest and drops out.
  // `failed32` and `failed33` started last but ended first, so they go instead.
  expect(kept.slice(0, 2)).toEqual(['paused01', 'paused02']);
  expect(kept.slice(-2)).toEqual(['failed30', 'failed31']);
});
