/*
 * Drives the slot counter directly with plain names, so no server runs. The first test fixes the
 * answer of each mode once a budget of two is full, the second the events and their grouping.
 */
import { expect, test } from 'vitest';
import { McpBudget, type McpBudgetEvent, type McpBudgetMode } from './mcpBudget.ts';

test.each<[McpBudgetMode, string[], string[]]>([
  ['enforce', ['reserved', 'reserved', 'refused', 'already_held'], ['a', 'b']],
  ['warn', ['reserved', 'reserved', 'reserved', 'already_held'], ['a', 'b', 'c']],
  ['off', ['reserved', 'reserved', 'reserved', 'reserved'], []],
])('%s with room for two', (budgetMode, expected, held) => {
  const budget = new McpBudget({ clientBudget: 2, budgetMode });
  expect(['a', 'b', 'c', 'a'].map(name => budget.tryReserve(name))).toEqual(expected);
  expect([...budget.reservedSlots]).toEqual(held);
});

test('warns once, again after it was half empty, and names all refusals of a round together', async () => {
  const events: McpBudgetEvent[] = [];
  const onBudgetEvent = (event: McpBudgetEvent) => void events.push(event);
  const budget = new McpBudget({ clientBudget: 4, budgetMode: 'enforce', onBudgetEvent });
  // Three of four slots reach the warning mark, since 4 * 0.75 is 3, and the fourth adds no second
  // event.
  for (const name of 'abcd') budget.tryReserve(name);
  expect(events.splice(0)).toMatchObject([{ kind: 'budget_warning', reservedCount: 3, budget: 4 }]);
  // One slot is left, below the 2 that arm the warning again, so x and y bring the count back to
  // 3.
  for (const name of 'abc') budget.release(name);
  for (const name of 'xy') budget.tryReserve(name);
  expect(events.splice(0)).toMatchObject([{ kind: 'budget_warning' }]);
  await budget.runPass(async () => {
    for (const name of ['p', 'q', 'p']) budget.recordRefusal(name, 'stdio');
  });
  expect(events).toMatchObject([
    { kind: 'refused_batch', refusedServers: [{ name: 'p' }, { name: 'q' }] },
  ]);
  expect(budget.getRefusedServerNames()).toEqual(['p', 'q']);
});
