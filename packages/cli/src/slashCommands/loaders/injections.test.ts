/*
 * Checks that `extractInjections` gives offsets that cut the whole injection out of the prompt,
 * trigger and braces included, and that an unclosed one throws with its start index.
 */
import { expect, test } from 'vitest';
import { extractInjections } from './injections.ts';

test('braces nest inside of an injection, and one that stays open is named', () => {
  const prompt = 'a !{ echo ${x:-{}} } b !{ls}';
  const [first, second] = extractInjections(prompt, '!{');
  expect(first).toEqual({ content: 'echo ${x:-{}}', startIndex: 2, endIndex: 20 });
  expect(prompt.slice(second?.startIndex, second?.endIndex)).toBe('!{ls}');
  expect(() => extractInjections('ab !{echo {', '!{', 'make')).toThrow(
    "Invalid syntax in command 'make': Unclosed injection starting at index 3 ('!{').",
  );
});
