import { expect, test } from 'vitest';
import {
  findNextInlineMath,
  INLINE_MATH_MAX_CHARS,
  mergeInlineMathMatches,
  readInlineMathSpan,
} from './inlineMath.ts';

const longest = 'x'.repeat(INLINE_MATH_MAX_CHARS);

test.each([
  ['$x$', 'x'],
  ['let $a + b$.', 'a + b'],
  ['costs $5 and $6', undefined],
  ['$$x$$', undefined],
  ['$x $', undefined],
  ['$ x$', undefined],
  ['$x$y', undefined],
  ['a$x$', undefined],
  ['\\$x$', undefined],
  ['\\\\$x$', 'x'],
  ['$a\\$b$', 'a\\$b'],
  ['$x\ny$', undefined],
  ['$', undefined],
  [`$${longest}$`, longest],
  [`$${longest}x$`, undefined],
])('the formula in %s', (text, content) => {
  const span = findNextInlineMath(text);
  expect(span?.content).toBe(content);
  if (span) expect(readInlineMathSpan(text, span.index)).toEqual(span);
});

test('what begins first hides what lies in it', () => {
  const merge = (text: string, isEnabled?: boolean) =>
    Array.from(mergeInlineMathMatches(text, /\*[^*]+\*|`[^`]+`|\$y\$/g, isEnabled), token =>
      token.kind === 'math' ? `math ${token.span.raw}` : token.match[0],
    );
  expect(merge('*a* $x$ `$z$` $a*b*c$ *d*')).toEqual([
    '*a*',
    'math $x$',
    '`$z$`',
    'math $a*b*c$',
    '*d*',
  ]);
  expect(merge('$y$ $x$')).toEqual(['$y$', 'math $x$']);
  expect(merge('*a* $x$', false)).toEqual(['*a*']);
});
