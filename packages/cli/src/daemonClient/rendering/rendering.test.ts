import { expect, test } from 'vitest';
import { ensureSafeImageUrl, sanitizeUrl } from './safeLinks.ts';
import { escapeMarkdownText, inlineCode, renderQuestion } from './safeMarkdown.ts';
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

test('texts mean nothing but themselves', () => {
  expect(['a`b', '`a', '', ' a'].map(text => inlineCode(text))).toEqual([
    '``a`b``',
    '`` `a ``',
    '``',
    '`  a `',
  ]);
  expect(escapeMarkdownText('# a_b\n1. [x](y) two-step\u001b[2J')).toBe(
    '\\# a\\_b\n1\\. \\[x\\](y) two-step',
  );
  const options = [{ label: 'A*', description: 'first' }, { label: 'B' }];
  expect(renderQuestion({ header: 'H', question: 'Which?', options })).toBe(
    '**H**\n\nWhich?\n\n- A\\* - first\n- B',
  );
  expect(renderQuestion({ question: 'A long one', options: [] }, { maxLength: 4 })).toBe('A lo…\n');
});

test('one formatter serves all times of a kind', () => {
  const format = { locale: 'en-GB', timeZone: 'UTC' };
  expect(getTimestampFormatter(format).format(0)).toBe('01/01/1970, 00:00:00');
  expect(getTimestampFormatter({ ...format })).toBe(getTimestampFormatter(format));
});
