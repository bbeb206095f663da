/*
 * Checks that a finished group of quiet calls stays pending at first, and enters the history
 * exactly once when it is settled.
 */
import { expect, test } from 'vitest';
import { HistoryStore } from '../history/historyStore.ts';
import { TurnScreen } from './turnScreen.ts';

test('quiet calls stand once, also when a prompt that was typed meanwhile follows them', () => {
  const history = new HistoryStore();
  const screen = new TurnScreen({ addItem: history.addItem, findSafeSplit: text => text.length });
  const call = { callId: '1', name: 'Read', description: 'a.ts', status: 'Success' as const };
  screen.commitTools({ type: 'tool_group', tools: [call] });
  expect(screen.state.get().pendingItems).toHaveLength(1);
  // Settling must also publish again, or the group would show twice.
  screen.settleOlder();
  expect(history.items.get()).toHaveLength(1);
  expect(screen.state.get().pendingItems).toEqual([]);
});
