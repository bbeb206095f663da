/*
 * Checks which lines are quoted as failures out of a long output, with what numbers, and how
 * several of them share the room.
 */
import { expect, test } from 'vitest';
import { quoteFailures } from './failures.ts';

test.each([
  'not ok 47 adds',
  '  ✗ adds',
  'FAIL src/a.test.ts > adds',
  '--- FAIL: TestAdd (0.00s)',
  'E   assert 1 == 2',
  'AssertionError: 1 == 2',
  'error[E0308]: mismatched types',
  'src/a.ts(3,5): error TS2322: Type',
  'main.c:3:5: error: expected',
  '2024-05-01 12:03:07 ERROR db: connection lost',
  'a.py::test_add FAILED [ 5%]',
])('%s is quoted out of a long text', line => {
  const text = ['ok 1 throws an error', 'ok 2', line, '  details', 'ok 3'].join('\n');
  // The failing line has index 2, so its number is 11 + 2 = 13. The lines before it stay out.
  expect(quoteFailures(text, index => 11 + index, 1_000)).toBe(
    `13: ${line}\n14:   details\n15: ok 3`,
  );
});

test('names of what passed and counts are no failures', () => {
  // `ERROR_LOG` is spared by its underscore, which leaves no word boundary, and `0 FAILED` by the
  // zero before it.
  const text =
    'ok 3 fails: error\n✓ FAIL is shown\nPASS a.test.ts\n0 errors\n12 passed, 0 FAILED\nsaves ERROR_LOG\nno error: fine\n# fail 0';
  expect(quoteFailures(text, index => 1 + index, 1_000)).toBe('');
});

test('many failures share the room, and the rest is counted', () => {
  const text = Array.from({ length: 30 }, (_, i) => `not ok ${i}${'\n  detail'.repeat(20)}`).join(
    '\n',
  );
  // Failures 21 lines apart count singly. Ten are quoted with 1,000 / 10 = 100 characters each,
  // and 30 - 10 = 20 are only counted.
  const quoted = quoteFailures(text, index => 1 + index, 1_000);
  expect(quoted.length).toBeLessThan(1_100);
  expect(quoted.match(/not ok/g)).toHaveLength(10);
  expect(quoted).toMatch(/\[\.\.\. and 20 more\]$/);
});
