/*
 * Reads argument texts that are valid but for one flaw, and tells those that can be mended from
 * those that must be refused.
 */
import { expect, test } from 'vitest';
import { readCallArguments } from './toolCallArguments.ts';

test.each<[text: string, args: object | undefined]>([
  ['{"text": "a\nb\tc"}', { text: 'a\nb\tc' }],
  [String.raw`{"pattern": "main\(\d+\\\)\n"}`, { pattern: 'main\\(\\d+\\\\)\n' }],
  ['{"a": [1, 2,], "text": ",]",\n}', { a: [1, 2], text: ',]' }],
  ['{"text": "half', undefined],
  ['{"text": "say "yes", please"}', undefined],
  // The name of a variable, or its value?
  [String.raw`{"command": "echo \$HOME"}`, undefined],
  ['{"text": "a\\\nb"}', undefined],
])('%j', (text, args) => {
  const read = readCallArguments(text);
  // A refusal has empty `args`, too; `argsError` alone tells it from a call without arguments.
  expect(read.argsError ? undefined : read.args).toEqual(args);
});
