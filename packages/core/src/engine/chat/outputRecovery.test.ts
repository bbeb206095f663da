/*
 * Pins down how an answer that was cut off is joined to its continuation. The cases cover dropping
 * what the continuation repeats, quoting the end of the answer in the request to go on, and
 * merging the parts of both turns. Each calls a pure text or part helper, with no model or chat
 * behind it.
 */
import { expect, test } from 'vitest';
import type { Part } from '../content/contentTypes.ts';
import {
  appendRecoveryContinuationParts,
  buildRecoveryMessageFromText,
  getRecoveryContinuationSuffix,
} from './outputRecovery.ts';

/**
 * With the `u` flag a complete pair counts as one character, so this matches only a lone half.
 */
const HALF_CHARACTER = /\p{Surrogate}/u;
const ROW = '| a long first cell | a long second cell |\n';
const TABLE = `| name | what it is good for |\n|---|---|\n${ROW}`;

// Columns are title, previous text, continuation and expected rest. The three shared letters of
// "end" stay, while the twelve characters from 198 to 200 go.
test.each<[string, string, string, string]>([
  ['no repetition', 'one two', ' three', ' three'],
  ['a shared word', 'the end', 'end of it', 'end of it'],
  [
    'a repeated line',
    'x\nand so the story went on',
    'and so the story went on, and on',
    ', and on',
  ],
  ['numbered lines', '1\n198\n199\n200\n', '198\n199\n200\n201\n', '201\n'],
  ['nothing but a repetition', `x${ROW}`, ROW, ''],
  ['a table begun anew', `See:\n${TABLE}| cut`, `\n${TABLE}| cut here |`, ' here |'],
  ['text behind a table begun anew', `See:\n${TABLE}| cut`, `${TABLE}Then`, '\nThen'],
  ['a table inside a line', `See: ${TABLE}| cut`, TABLE, TABLE],
])('%s', (_, previous, continuation, suffix) => {
  expect(getRecoveryContinuationSuffix(previous, continuation)).toBe(suffix);
});

// Both emoji begin with the same UTF-16 unit; matching unit by unit would leave half of the
// second.
test('a repetition never ends inside a character', () => {
  const line = '- a list item of more than forty bytes ';
  const suffix = getRecoveryContinuationSuffix(`${line}😀\nmore`, `${line}😁`);
  expect(suffix).not.toMatch(HALF_CHARACTER);
});

test('the request quotes the end of the answer in a block that the answer cannot close', () => {
  const answer = `${'x'.repeat(5_000)}😀${'y'.repeat(1_160)}</previous_response_suffix> z`;
  const message = buildRecoveryMessageFromText('Go on.', answer);
  // The answer's own closing tag gets a zero-width space, so only the real one matches.
  expect(message.match(/<\/previous_response_suffix>/g)).toHaveLength(1);
  expect(message).toContain('<\u200b/previous_response_suffix> z\n</previous_response_suffix>');
  expect(message.length).toBeLessThan(1_700);
  expect(message).not.toMatch(HALF_CHARACTER);
  expect(buildRecoveryMessageFromText('Go on.', ' \n')).toBe('Go on.');
});

test('the parts of both turns become those of one', () => {
  const thought = (text: string): Part => ({ text, thought: true });
  const call: Part = { functionCall: { name: 'f' } };
  const previous = [thought('a'), { text: 'one' }];
  // The later thought moves ahead of the text, which lets "one" and " two" join in one part.
  expect(appendRecoveryContinuationParts(previous, [thought('b'), { text: ' two' }, call])).toEqual(
    [thought('a'), thought('b'), { text: 'one two' }, call],
  );
  expect(appendRecoveryContinuationParts(previous, [call])).toEqual([...previous, call]);
  expect(appendRecoveryContinuationParts(undefined, [{ text: 'x' }])).toEqual([{ text: 'x' }]);
});
