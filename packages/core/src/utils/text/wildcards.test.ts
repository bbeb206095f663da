/*
 * Checks the matching of wildcards for speed, with inputs on which a backtracking search would
 * take very long, and for correctness, against regular expressions on short patterns and texts.
 */
import { expect, test } from 'vitest';
import { ANY, ANY_WORDS, matchesPieces, type WildcardPiece } from './wildcards.ts';

test('a long text and many stars take no time', () => {
  const pieces: WildcardPiece[] = [ANY, 'curl', ANY, '--data', ANY, '@', ANY, 'x'];
  const start = Date.now();
  expect(matchesPieces(pieces, 'curl --data @'.repeat(20_000))).toBe(false);
  expect(
    matchesPieces(Array<WildcardPiece[]>(40).fill([ANY, 'a']).flat(), 'a'.repeat(20_000)),
  ).toBe(true);
  expect(Date.now() - start).toBeLessThan(1_000);
});

test('all texts match as with a regular expression that tries everything', () => {
  const choices: WildcardPiece[] = ['a', 'b', ' ', ANY, ANY_WORDS, 'ab'];
  const sources = new Map<unknown, string>([
    [ANY, '.*'],
    [ANY_WORDS, '(?: .*)?'],
  ]);
  const texts = ['', 'a', 'b', ' ', 'ab', 'a b', 'ab ab', 'a ab b', 'aab', ' a b ab', 'ba ba a'];
  for (let number = 0; number < choices.length ** 4; number++) {
    // Reads the number as four digits to the base 6, the lowest first, so that each of the 1,296
    // patterns comes up once. 9 has the digits 3, 1, 0, 0, which gives ANY, `b`, `a`, `a` and the
    // expression `^.*baa$`.
    const pieces = [0, 1, 2, 3].map(at => choices[Math.floor(number / choices.length ** at) % 6]!);
    const expression = new RegExp(`^${pieces.map(it => sources.get(it) ?? String(it)).join('')}$`);
    for (const text of texts) {
      expect(matchesPieces(pieces, text), `${expression} ${text}`).toBe(expression.test(text));
    }
  }
});
