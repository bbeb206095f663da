/*
 * Covers how typed text is spread over declared arguments, and which names are suggested next.
 */
import { expect, test } from 'vitest';
import { readPromptArguments, suggestPromptArguments } from './promptArguments.ts';

/**
 * The order matters: unnamed words fill the open arguments in turn, and the last open one takes
 * all that remain.
 */
const DECLARED = [{ name: 'to', required: true }, { name: 'tone' }, { name: 'about' }];

// In the third case `about` and `tone` are named, which leaves `to` as the last open one; it takes
// `Ada --x=1`, since `--x` is not declared.
test.each([
  ['Ada', { to: 'Ada' }, ''],
  [
    'Ada "very kind" the rain, isn\'t it',
    { to: 'Ada', tone: 'very kind', about: "the rain, isn't it" },
    '',
  ],
  ["--about='a b' --tone= Ada --x=1", { about: 'a b', tone: '', to: 'Ada --x=1' }, ''],
  ['--to=a --tone="b \\"c\\"" --about=d e', { to: 'a', tone: 'b "c"', about: 'd' }, 'e'],
])('%s', (text, values, rest) => {
  expect(readPromptArguments(text, DECLARED)).toEqual({ values, rest });
});

test.each([
  ['', ['--to=', '--tone=', '--about=']],
  ['--to=Ada --t', ['--to=Ada --tone=']],
  ['Ada', []],
])('behind %j these can follow: %j', (partial, values) => {
  expect(suggestPromptArguments(partial, DECLARED).map(({ value }) => value)).toEqual(values);
});
