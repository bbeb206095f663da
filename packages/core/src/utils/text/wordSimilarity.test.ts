/*
 * Pins the rounded share: `run` and `tests` are two of four different words, hence 0.5.
 */
import { expect, test } from 'vitest';
import { measureWordSimilarity } from './wordSimilarity.ts';

test.each([
  ['Run the tests', 'run the tests!', 1],
  ['run the tests', 'run all tests', 0.5],
  ['run the tests', 'fertig?', 0],
  ['', '', 1],
])('"%s" and "%s": %d', (a, b, similarity) => {
  expect(measureWordSimilarity(a, b)).toBe(similarity);
});
