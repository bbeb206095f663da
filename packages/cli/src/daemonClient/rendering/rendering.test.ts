import { expect, test } from 'vitest';
import { ensureSafeImageUrl, sanitizeUrl } from './safeLinks.ts';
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

test('one formatter serves all times of a kind', () => {
  const format = { locale: 'en-GB', timeZone: 'UTC' };
  expect(getTimestampFormatter(format).format(0)).toBe('01/01/1970, 00:00:00');
  expect(getTimestampFormatter({ ...format })).toBe(getTimestampFormatter(format));
});
