/*
 * Covers reading a summary, where tags or the end of the analysis may be missing, and adding
 * instructions to the prompt.
 */
import { expect, test } from 'vitest';
import {
  buildCompressionSystemPrompt,
  getCompressionPrompt,
  hasStateSnapshot,
  removeAnalysis,
} from './compressionPrompt.ts';

test.each([
  ['<state_snapshot>x</state_snapshot>', true],
  ['<state_snapshot> \n </state_snapshot>', false],
  ['<analysis><state_snapshot>x</state_snapshot></analysis>', false],
  ['<analysis>a<state_snapshot>x</state_snapshot>', true],
  ['<state_snapshot>x', true],
  ['The user wants all files renamed; half of them are.', true],
  ['I will go on with it.', false],
  ['<analysis>a</analysis><state_snapshot>x</state_snapshot>', true],
  ['', false],
])('%j has a snapshot: %j', (summary, expected) => {
  expect(hasStateSnapshot(summary)).toBe(expected);
  if (summary.startsWith('<analysis>') && expected) {
    expect(removeAnalysis(summary)).toBe('<state_snapshot>x</state_snapshot>');
  }
});

test('instructions are added in their order, blank ones are none', () => {
  expect(buildCompressionSystemPrompt('  ', '')).toBe(getCompressionPrompt());
  expect(buildCompressionSystemPrompt(' one ', 'two')).toBe(
    `${getCompressionPrompt()}\n\nAdditional Instructions:\n\none\n\ntwo`,
  );
});
