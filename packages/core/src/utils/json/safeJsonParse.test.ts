/*
 * Checks that valid JSON is parsed, near-JSON is mended, and empty, missing or hopeless input
 * gives the fallback.
 */
import { expect, test } from 'vitest';
import { safeJsonParse } from './safeJsonParse.ts';

test.each([
  ['{"a":1}', { a: 1 }],
  ["{a: 'x', b: [1, 2,]}", { a: 'x', b: [1, 2] }],
  ['', 'fallback'],
  [undefined, 'fallback'],
  ['{"a":1}}}:', 'fallback'],
])('%j', (text, value) => {
  expect(safeJsonParse(text, 'fallback')).toEqual(value);
});
