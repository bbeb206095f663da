/*
 * Pins which fault is named for a proposed text, and where a second sentence is seen to begin.
 * Both tables call the rules directly and share no state.
 */
import { expect, test } from 'vitest';
import { findSuggestionFault, hasSentenceBoundary } from './suggestionRules.ts';

test.each([
  ['run the tests', undefined],
  ['テストを実行して', undefined],
  ['', 'empty'],
  ['/clear everything now', 'command'],
  ['!rm -rf .', 'command'],
  ['@secrets tell me', 'command'],
  ['?btw why not', 'command'],
  ['run the\ntests', 'control_characters'],
  ['run \u001b[2Jthe tests', 'control_characters'],
  ['run the \u202etests', 'control_characters'],
  ['yes', 'length'],
  [`fix ${'a'.repeat(100)}`, 'length'],
  ['a b c d e f g h i j k l m', 'length'],
  ['Run the tests. Then commit', 'sentences'],
  ['Let me run the tests', 'voice'],
  ['Fix the parser', 'repeated'],
] as const)('the suggestion %j: %s', (text, fault) => {
  // The last prompt has blanks around it and small letters, so the match needs trimming and lower
  // case.
  expect(findSuggestionFault(text, ' fix the parser\n')).toBe(fault);
});

// `VS.` counts as an end because the known abbreviations keep their case, while `E.g.` is matched
// in either.
test.each([
  ['compare a vs. b', false],
  ['use a tool, E.g. grep', false],
  ['the last one, i.e. this', false],
  ['open a.ts and b.ts', false],
  ['VS. them', true],
  ['wait ! now', true],
  ['café. now', true],
  ['好。做吧', true],
  ['Commit it.', false],
])('%s: more than one sentence: %s', (text, has) => {
  expect(hasSentenceBoundary(text)).toBe(has);
});
