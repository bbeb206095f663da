/*
 * Checks that `findWrittenLines` reports the lines standing whole at the end of a file, with or
 * without a final newline, but no half-written one.
 */
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { findWrittenLines } from './writtenLines.ts';

const home = useTestHome();

test.each([
  ['old\na\nb', ['a', 'b']],
  ['old\na\nb\n', ['a', 'b']],
  ['old\na\n{"x', ['a']],
  ['old\n', []],
])('%j holds %j', (text, expected) => {
  home.write('log', text);
  const found = findWrittenLines(`${home.project}/log`, ['a', 'b', '{"x":1}']);
  expect([...found]).toEqual(expected);
});
