/*
 * Tests glob matching for both its answers and its speed. A table of globs, many of them costly
 * for a regular expression, goes through `createGlobMatcher`, which chooses the way of matching
 * itself. Generated globs go straight to `createPlainMatcher`, and `picomatch` supplies the
 * expected answer.
 */
import { getCpuTime } from '@tarn-code/testkit/conditions/cpuTime';
import picomatch from 'picomatch';
import { expect, test } from 'vitest';
import { createGlobMatcher } from './globMatcher.ts';
import { createPlainMatcher } from './plainGlob.ts';

// Sixty `{a,a}` stand for 2^60 patterns. `expandGroups` gives up beyond 1,000 and returns none, so
// that row matches nothing. Forty nested `+(` end the same way, being over the limit of six
// repetitions.
test.each([
  ['*a*a*a*a*a*a*a*a*a*a*a*ab', 'a'.repeat(250), false],
  ['*a*a*a*a*a*a*a*a*a*a*a*ab', `${'a'.repeat(250)}b`, true],
  [`${'**/a/'.repeat(12)}b`, 'a/'.repeat(1_000), false],
  [`${'{a,a}'.repeat(60)}b`, 'a'.repeat(60), false],
  ['**/*a*[b-d]*?.{ts,@(j|t)sx}', 'x/.1a2c3.tsx', true],
  ['+([a-z]*)x', 'a'.repeat(60), false],
  [`${'+('.repeat(40)}?a${')'.repeat(40)}x`, 'a'.repeat(60), false],
  ['*(@(a|?)|+(*a))x', `${'a'.repeat(60)}x`, true],
  ['src/+(*.pem|*.key)', 'src/a.key', true],
  ['+([a-z]|[0-9]).ts', 'a1b2.ts', true],
  ['+([a-z]|[0-9]).ts', '.ts', false],
  ['(a+)+b', 'a'.repeat(60), false],
  [`${'[a]+'.repeat(12)}b`, 'a'.repeat(250), false],
  ['[a]+b.*', 'a+b.key', true],
  ['{a,b}+c', 'b+c', true],
  [`[${'x'.repeat(5_000)}a]b[`, 'ab[', true],
  ['!*a*b*c*d*', 'abcd', false],
  ['!*a*b*c*d*', 'abc', true],
])('%s is done in no time', (glob, path, isMatch) => {
  // Taken before the matcher is built, so that reading the glob counts too.
  const start = Date.now();
  expect(createGlobMatcher(glob, { dot: true })(path)).toBe(isMatch);
  expect(Date.now() - start).toBeLessThan(500);
});

test('both ways of matching say the same', () => {
  let seed = 7;
  const pick = (choices: readonly string[]) => {
    // The fixed seed makes each run build the same cases. First comes 7 * 48271 = 337897, which
    // picks entry 7 of ten, `/`. Products stay below 2^53 and so are exact.
    seed = (seed * 48_271) % 2_147_483_647;
    return choices[seed % choices.length] ?? '';
  };
  const build = (choices: readonly string[], length: number) =>
    Array.from({ length }, () => pick(choices)).join('');
  // Collected rather than asserted at once, so a failure lists every disagreement.
  const differences = new Set<string>();
  for (let round = 0; round < 30_000; round++) {
    const glob = build(['a', 'b', '*', '?', '[ab]', '[!a]', '{a,b*}', '/', '/**/', '.a'], 4);
    const path = build(['a', 'b', 'ab', '/', '/.a', '/b'], 4);
    // Nobody writes these, and each program reads them in its own way.
    if (/\/\/|^\/|\/$|\*\*[^/]|[^/]\*\*/.test(glob) || /\/\/|^\/|\/$/.test(path)) continue;
    for (const dot of [true, false]) {
      // A shell doesn't show hidden files for `[!a]*`, `picomatch` does.
      if (!dot && glob.includes('[!')) continue;
      const expected = picomatch(glob, { dot, nonegate: true, posix: true })(path);
      if (createPlainMatcher(glob, { dot })(path) !== expected) {
        differences.add(`${glob} ${path} ${dot}: ${expected}`);
      }
    }
  }
  expect([...differences]).toEqual([]);
});

test.each(['{', '['])('%s without an end is read in no time', bracket => {
  const start = getCpuTime();
  expect(createPlainMatcher(bracket.repeat(60_000), { dot: true })('a')).toBe(false);
  expect(getCpuTime() - start).toBeLessThan(2_000);
});
