import { expect, test } from 'vitest';
import { ensureSafeImageUrl, sanitizeUrl } from './safeLinks.ts';
import { inlineCode, renderQuestion } from './safeMarkdown.ts';
import { getTimestampFormatter } from './timestampFormatter.ts';

test.each([
  ['https://me:secret@a.b/c?x=a%20b#d', 'https://a.b/c?x=a%20b'],
  [
    'https://a.b/?Token=1&X-Amz-Date=2&expires=3&SE=4&page=5&keyword=6&monkey=7',
    'https://a.b/?page=5&monkey=7',
  ],
  ['https://a.b/?token=1', 'https://a.b/'],
  ['mailto:a@b.c', 'mailto:a@b.c'],
  ['javascript:alert(1)', '#'],
  ['/relative', '#'],
])('%s leads to %s', (url, safe) => {
  expect(sanitizeUrl(url)).toBe(safe);
});

test.each([
  ['data:IMAGE/PNG;base64,AA==', true],
  ['data:text/html,x', false],
  ['data:,x', false],
  ['https://a.b/c.png?stolen=words', false],
])('%s is shown as a picture: %s', (url, isShown) => {
  expect(ensureSafeImageUrl(url)).toBe(isShown ? url : '#');
});

test.each([
  ['', '``'],
  ['ls -la', '`ls -la`'],
  ['a`b', '``a`b``'],
  ['`` x', '``` `` x ```'],
  [' x', '`  x `'],
  ['\u001b[2Jx', '`x`'],
])('the code %j is written as %s', (code, written) => {
  expect(inlineCode(code)).toBe(written);
});

test('a question is a list of answers, and words that look like marks stay words', () => {
  const options = [{ label: 'a_b *c*', description: '[x](y)' }, { label: '# d' }];
  expect(renderQuestion({ header: 'H', question: '1. Which?', options })).toBe(
    '**H**\n\n1\\. Which?\n\n- a_b \\*c\\* - \\[x\\](y)\n- \\# d',
  );
  expect(renderQuestion({ question: 'Why?', options: [] }, { maxLength: 2 })).toBe('Wh…\n\n');
});

test('one formatter serves all times of a kind', () => {
  const format = { locale: 'en-GB', timeZone: 'UTC' };
  expect(getTimestampFormatter(format).format(0)).toBe('01/01/1970, 00:00:00');
  expect(getTimestampFormatter({ ...format })).toBe(getTimestampFormatter(format));
});
