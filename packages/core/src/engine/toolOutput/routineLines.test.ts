/*
 * Checks what is replaced by a count in the output of test programs and in stacks, and what has to
 * stay. The numbers of the kept lines must still point into the whole text.
 */
import { expect, test } from 'vitest';
import { leaveOutRoutineLines } from './routineLines.ts';

const repeat = (line: (index: number) => string, count = 12) =>
  Array.from({ length: count }, (_, index) => line(index + 1)).join('\n');

// TAP gives 23 and not 24: a run begins at a passed test, so the first heading stays, and 12
// results with 11 headings between them are counted.
test.each([
  ['TAP', (index: number) => `# passes ${index} or more\nok ${index} adds`, 23],
  ['ticks', (index: number) => `  ✓ adds ${index} (3 ms)`, 12],
  ['go', (index: number) => `=== RUN   Test${index}\n--- PASS: Test${index} (0.00s)`, 24],
  ['pytest', (index: number) => `a.py::test_${index} PASSED     [ ${index}%]`, 12],
  ['cargo', (index: number) => `test a::b_${index} ... ok`, 12],
])('%s: only the number of passed tests stays', (_name, line, count) => {
  const { text } = leaveOutRoutineLines(`begin\n${repeat(line)}\n\n# tests 12\n# fail 0`);
  // The empty line may stand within a run, but a run ends at its last passed test, so it stays.
  expect(text).toContain(`[... ${count} lines of passed tests ...]\n\n# tests 12\n# fail 0`);
  expect(text.split('\n').length).toBeLessThan(8);
});

test('failures, words between tests and short runs stay, with the numbers of their lines', () => {
  const passed = repeat(index => `ok ${index}`);
  const text = `${passed}\nnot ok 13\n  expected: 1\nok 14\nok 15\na warning\n${passed}\nend`;
  const brief = leaveOutRoutineLines(text);
  expect(brief.text.split('\n')).toEqual([
    '[... 12 lines of passed tests ...]',
    'not ok 13',
    '  expected: 1',
    'ok 14',
    'ok 15',
    'a warning',
    '[... 12 lines of passed tests ...]',
    'end',
  ]);
  expect(brief.lineNumbers).toEqual([1, 13, 14, 15, 16, 17, 18, 30]);
});

test('of a stack the place of the failure and the calls of the project stay', () => {
  const stack = [
    'Error: no',
    '    at parse (/p/node_modules/a/b.js:1:2)',
    '    at load (/p/node_modules/a/c.js:1:2)',
    '    at run (/p/node_modules/a/c.js:2:2)',
    '    at mine (/p/src/mine.js:3:4)',
    '    at node:internal/main:1:2',
    'end',
  ];
  // The first library call stays because no call stands before it. The last one forms a run of
  // one, below the least of two.
  const brief = leaveOutRoutineLines(stack.join('\n'));
  expect(brief.text.split('\n')).toEqual([
    ...stack.slice(0, 2),
    '[... 2 calls within libraries ...]',
    ...stack.slice(4),
  ]);
});
