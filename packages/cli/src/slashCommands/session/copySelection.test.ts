/*
 * Checks the selection of code blocks, formulas and answers by the words behind the command, all
 * on one sample answer.
 */
import { expect, test } from 'vitest';
import { parseLeadingMessageIndex, selectCodeBlock, selectLatexBlock } from './copySelection.ts';

/**
 * The fences are tricky on purpose: a longer fence holds a shorter one, tildes hold backticks, and
 * the `ts` block has no end, so it must not count. The `$x$` inside the code is no formula.
 */
const ANSWER = [
  'First $a$ and $b$.',
  '```py',
  'one $x$',
  '```',
  '````js',
  '```',
  'two',
  '`````',
  '~~~py',
  'three',
  '```',
  '~~~',
  '$$',
  'E = mc^2',
  '$$',
  '```ts',
  'never closed',
].join('\n');

test.each([
  ['', undefined],
  ['code', 'three\n```'],
  ['2', '```\ntwo'],
  ['py 2', 'three\n```'],
  ['code JS', '```\ntwo'],
  ['ts', null],
  ['9', null],
])('of the code, %j takes %j', (words, content) => {
  // Labels are not compared here, only the content; `null` and `undefined` must match exactly.
  expect(selectCodeBlock(ANSWER, words)).toEqual(
    typeof content === 'string' ? expect.objectContaining({ content }) : content,
  );
});

test.each([
  ['py', undefined],
  ['latex', { content: 'E = mc^2', label: 'LaTeX block 1' }],
  ['math inline 1', { content: 'a', label: 'Inline LaTeX expression 1' }],
  ['inline-latex', { content: 'b', label: 'Inline LaTeX expression 2' }],
  ['latex 2', null],
])('of the formulas, %j takes %j', (words, selection) => {
  expect(selectLatexBlock(ANSWER, words)).toEqual(selection);
});

test.each([
  ['2  ts 1', 2, ' ts 1'],
  ['ts 1', null, 'ts 1'],
  [' 3 ', 3, ''],
  ['2nd', null, '2nd'],
])('%j names an answer and what to take of it', (args, messageIndex, subArgs) => {
  expect(parseLeadingMessageIndex(args)).toEqual({ messageIndex, subArgs });
});
