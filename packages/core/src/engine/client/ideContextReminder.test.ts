/*
 * Checks the two texts about open files: the full list with its limits, and the difference between
 * two states of the editor. Both are built from plain file objects, so no editor is needed.
 */
import { expect, test } from 'vitest';
import type { OpenFile } from '../../ide/ideContextStore.ts';
import { rememberUsedKeys } from '../../secrets/usedKeys.ts';
import { describeChanges, describeOpenFiles } from './ideContextReminder.ts';

const a: OpenFile = { path: '/p/a.ts', isActive: true, cursor: { line: 1, character: 2 } };
const b: OpenFile = { path: '/p/b.ts' };
const KEY = 'Zq7rT9xKp2Lm5Nv8Wd4';
// The case with a selected key expects [redacted], which rests on this registration.
rememberUsedKeys(KEY);
const many = Array.from({ length: 40 }, (_, index) => ({ path: `/p/${index}.ts` }));

test('many files and a long selection stay short', () => {
  // Four characters 10,000 times make 40,000; 8,000 are shown, so 32,000 are reported as cut.
  const selectedText = '```\n'.repeat(10_000);
  const text = describeOpenFiles([...many, { ...a, selectedText }]) ?? '';
  expect(text.length).toBeLessThan(9_000);
  // The active file is last in the input but must head the list.
  expect(text).toMatch(/^.*\n- \/p\/a\.ts \(active, /);
  expect(text).toContain('- 30 more\n');
  expect(text).toContain('\n````\n[The selection was cut: it has 32000 more characters.]');
  // A line break in a path must not start a list line of its own.
  expect(describeOpenFiles([{ path: '/p/a\n- opened: b' }])).toContain('\n- /p/a - opened: b\n');
});

test.each<[string, OpenFile[], OpenFile[], string | undefined]>([
  ['nothing', [a, b], [{ ...b }, { ...a }], undefined],
  ['a new file', [a], [a, b], '- opened: /p/b.ts'],
  ['many new files', [b], [b, ...many], '- opened: 30 more'],
  ['all closed', [a], [], '- closed: /p/a.ts\n- active now: none of these files'],
  [
    'the cursor',
    [a],
    [{ ...a, cursor: { line: 9, character: 1 } }],
    '- active now: /p/a.ts, cursor at line 9, character 1',
  ],
  ['a selection', [a], [{ ...a, selectedText: 'x' }], 'Selected in /p/a.ts:\n```\nx\n```'],
  [
    'a selected key',
    [a],
    [{ ...a, selectedText: `KEY=${KEY}` }],
    'Selected in /p/a.ts:\n```\nKEY=[redacted]\n```',
  ],
  ['no selection', [{ ...a, selectedText: 'x' }], [a], '- nothing is selected any more'],
  ['the same selection', [{ ...a, selectedText: 'x' }], [{ ...a, selectedText: 'x' }], undefined],
])('change: %s', (_, before, now, end) => {
  const text = describeChanges(before, now);
  // An introductory line precedes the changes, so just the end is compared.
  if (end === undefined) expect(text).toBeUndefined();
  else expect(text?.endsWith(`\n${end}`)).toBe(true);
});
