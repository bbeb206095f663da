/*
 * Checks how results are cut down: shortenError by the kind of call, keepChanges by which rows
 * carry a background.
 */
import { expect, test } from 'vitest';
import type { ToolCallDisplay } from '../../history/historyItem.ts';
import { keepChanges } from './DrawnRows.tsx';
import { shortenError } from './groupPlan.ts';

test.each([
  ['Edit', 'Error', 'Not found. The lines most like it are 1-2:\na\nb', /^Not found\.$/],
  ['Bash', 'Error', 'building\nExit code: 1', /^building\nExit code: 1$/],
  ['Edit', 'Success', 'one\ntwo', /^one\ntwo$/],
] as const)('%s that ended with %s shows what tells the reason', (name, status, text, shown) => {
  // The limit of 300 is longer than any of the texts, so whatever is missing was cut for its
  // meaning and not for its length.
  const call: ToolCallDisplay = { callId: '1', name, description: '', status, resultDisplay: text };
  expect(shortenError(call, 300).resultDisplay).toMatch(shown);
});

test('of a change that does not fit, the changed lines stay', () => {
  const context = (text: string) => ({ text });
  const changed = (text: string) => ({ text, background: 'red' });
  const rows = [
    context('a'),
    context('b'),
    changed('-c'),
    context('d'),
    context('e'),
    changed('+f'),
  ];
  // The two changed rows are kept first. A third place goes to 'b', right above the first change,
  // and without any change the rows are kept from the top.
  const keep = (count: number) => keepChanges(rows, count).map(({ text }) => text);
  expect(keep(2)).toEqual(['-c', '+f']);
  expect(keep(3)).toEqual(['b', '-c', '+f']);
  expect(keepChanges([context('a'), context('b')], 1)).toEqual([context('a')]);
});
