/*
 * Pins down how a group of tool calls is summed up: one status for the group, a hint at the
 * running call, the room kept for its time, and which findings stay visible. The status and hint
 * tests feed small calls from one factory straight into pure functions. The last test builds whole
 * history items and passes the result of one coalescing on to the next, so its steps depend on
 * their order.
 */
import { expect, test } from 'vitest';
import type {
  HistoryItemContent,
  ToolCallDisplay,
  ToolDisplayStatus,
} from '../../history/historyItem.ts';
import {
  coalesceFindingsHistoryItems,
  recoalesceFindingsHistoryItems,
} from './findingsCoalescing.ts';
import {
  estimateCompactToolGroupHeight,
  getActiveToolHint,
  getElapsedTimeReservedWidth,
  getOverallStatus,
  safeDescription,
} from './toolGroupStatus.ts';

/**
 * The id is joined from name and description, so calls that must differ need a different name or
 * description.
 */
function call(status: ToolDisplayStatus, name = 'Read', description = 'a'): ToolCallDisplay {
  return { callId: `${name}${description}`, name, description, status };
}

// The order within a group doesn't decide. Confirming outranks Error, Error outranks Pending, and
// an empty group counts as Success.
test.each([
  [['Error', 'Pending', 'Success'], 'Error'],
  [['Error', 'Pending', 'Confirming'], 'Confirming'],
  [['Canceled', 'Pending'], 'Canceled'],
  [[], 'Success'],
] as const)('%j together are %s', (statuses, overall) => {
  expect(getOverallStatus(statuses.map(status => call(status)))).toBe(overall);
});

// Complete JSON and blank text give nothing, while text that only starts like JSON is kept. Escape
// sequences go, and the tab becomes a single space.
test.each([
  ['{"command":"ls"}', undefined],
  ['[not json', '[not json'],
  ['\x1b[31mred\x1b[0m\ttab \x1b]0;title\x07', 'red tab'],
  ['  ', undefined],
])('the description %j', (description, safe) => {
  expect(safeDescription(description)).toBe(safe);
});

test('the hint names the running one of several like calls', () => {
  const done = [call('Success', 'Read', 'a'), call('Success', 'Read', 'b')];
  expect(getActiveToolHint([...done, call('Executing', 'Read', 'c')])).toBe('c');
  // One call of another name is enough to lose the hint, and so is a lone call or a group in which
  // nothing runs.
  expect(getActiveToolHint([...done, call('Executing', 'Bash', 'c')])).toBeUndefined();
  expect(getActiveToolHint([call('Executing')])).toBeUndefined();
  expect(getActiveToolHint(done)).toBeUndefined();
  expect(estimateCompactToolGroupHeight([...done, call('Executing', 'Read', 'c')], 80)).toBe(2);
});

test('room is kept for the time', () => {
  const shell = { ...call('Executing', 'Bash'), args: { timeout: 120_000 } };
  // The elapsed time is measured at its longest, when it reaches the timeout: 17 characters and
  // one more column, so 18.
  expect(getElapsedTimeReservedWidth(shell, 'Executing')).toBe(1 + '(2m · timeout 2m)'.length);
  expect(getElapsedTimeReservedWidth(call('Executing'), 'Executing')).toBe(7);
  expect(getElapsedTimeReservedWidth(shell, 'Success')).toBe(0);
});

test('older lists of findings come back when the newest goes', () => {
  const group = (name: string): HistoryItemContent => ({
    type: 'tool_group',
    tools: [{ ...call('Success'), resultDisplay: { type: 'findings', findings: [name] } }],
  });
  const text: HistoryItemContent = { type: 'vururi', text: 'x' };
  const shown = (items: readonly HistoryItemContent[]) =>
    items
      .flatMap(item => (item.type === 'tool_group' ? item.tools : []))
      .map(({ resultDisplay }) => typeof resultDisplay === 'object');

  const coalesced = coalesceFindingsHistoryItems([group('a'), text, group('b'), group('c')]);
  expect(shown(coalesced)).toEqual([false, false, true]);
  // With nothing left to hide, the same array comes back, not an equal copy.
  expect(coalesceFindingsHistoryItems(coalesced)).toBe(coalesced);
  expect(coalesced[1]).toBe(text);
  // Without the last group, b is the newest and shows again, so hiding must not lose its findings.
  // The older a stays hidden.
  const shorter = recoalesceFindingsHistoryItems(coalesced.slice(0, -1));
  expect(shown(shorter)).toEqual([false, true]);
});
