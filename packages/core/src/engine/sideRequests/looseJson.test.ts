/*
 * Each row feeds one reply to `parseLooseJsonObject` and compares the outcome, with undefined
 * where no single object can be read.
 */
import { expect, test } from 'vitest';
import { parseLooseJsonObject } from './looseJson.ts';

test.each([
  ['```JSON\n{"a": 1}\n```', { a: 1 }],
  ['Sure! {"a": {"b": []}} Anything else?', { a: { b: [] } }],
  ['{}', {}],
  ['[1, {"a": 1}]', undefined],
  ['see [1]: {"a": 1}', undefined],
  ['{"a": 1} or {"b": 2}', undefined],
  ['} nothing {', undefined],
  ['', undefined],
])('%j', (text, expected) => {
  expect(parseLooseJsonObject(text)).toEqual(expected);
});
