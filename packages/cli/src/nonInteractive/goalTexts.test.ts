/*
 * Checks the wording of goal and loop messages, and the three ways in which a claim for a turn can
 * end: with a permit, with the goal, or by a cancel.
 */
import { expect, test } from 'vitest';
import { claimUserGoalTurn, formatGoalState, formatLoopDetectedMessage } from './goalTexts.ts';

const goal = { objective: 'ship', turnCount: 1, createdAt: 0, goalId: 'g', revision: 1 };

test('a goal in words', () => {
  const paused = { ...goal, status: 'usage_limited', tokensUsed: 12_345, tokenBudget: 50_000 };
  expect(formatGoalState({ goal: { ...paused, lastReason: 'spent' } }, 'get')).toBe(
    'Goal usage limited: ship\nUsage: 1 turn · 12,345 of 50,000 tokens\nReason: spent',
  );
  expect(formatGoalState({}, 'clear')).toBe('Goal cleared.');
  expect(formatLoopDetectedMessage()).toBe(
    'Loop detection halted the run. Set the `model.skipLoopDetection` setting to true to disable.',
  );
});

test('a turn waits for its permit, and gives up when the goal ends or the user cancels', async () => {
  let status = 'active';
  const permits = new Map<string, string>();
  const listeners = new Set<() => void>();
  // Reads `status` and `permits` anew at each call, so the test can change them between two
  // notifications.
  const goals = {
    getSnapshot: () => ({ goal: { ...goal, status } }),
    permitForTurn: (key: string) => permits.get(key),
    beginTurn: () => undefined,
    subscribe(listener: () => void) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
  const change = () => {
    for (const listener of listeners) listener();
  };
  const cancel = new AbortController();
  const claims = ['a', 'b'].map(key => claimUserGoalTurn(goals, key, new AbortController().signal));
  claims.push(claimUserGoalTurn(goals, 'c', cancel.signal));
  // Only "a" has a permit at the first change. The cancel ends "c", and "b" is left waiting until
  // the goal is paused.
  permits.set('a', 'permit');
  change();
  cancel.abort();
  status = 'paused';
  change();
  expect(await Promise.all(claims)).toEqual(['permit', undefined, undefined]);
  // However a claim ended, it must have taken its listener back.
  expect(listeners.size).toBe(0);
});
