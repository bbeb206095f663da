import { expect, test } from 'vitest';
import { findMeantCommand } from './mistypedCommand.ts';

test.each([
  ['resume', 'tarn --resume'],
  ['Updat', 'tarn, which offers each update when it starts'],
  ['sesions', 'tarn sessions'],
  ['extension', 'tarn extensions'],
  // Honest prompts, however short.
  ['hello', undefined],
  ['fix', undefined],
  ['test', undefined],
  ['p', undefined],
  ['explain', undefined],
  ['/help', undefined],
])('tarn %s: %s', (word, meant) => {
  expect(findMeantCommand(word)).toBe(meant);
});
