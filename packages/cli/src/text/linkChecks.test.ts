import { getCpuTime } from '@tarn-code/testkit/conditions/cpuTime';
import { expect, test } from 'vitest';
import { labelMayDeceive, targetHostname, trimTrailingUrlPunctuation } from './linkChecks.ts';

test.each([
  ['http://a.b/c).', '', 'http://a.b/c'],
  ['http://a.b/c_(d)', '', 'http://a.b/c_(d)'],
  ['http://a.b/c_(d)),', '', 'http://a.b/c_(d)'],
  ['http://a.b/[x]}]', '', 'http://a.b/[x]'],
  ['http://a.b/c?!"`>', '', 'http://a.b/c'],
  ['http://a.b/c_', ' ', 'http://a.b/c'],
  ['http://a.b/c_', '。', 'http://a.b/c'],
  ['http://a.b/c_', 'd', 'http://a.b/c_'],
  ['http://a.b/c__.', ' ', 'http://a.b/c__'],
])('%s before "%s" is %s', (url, next, trimmed) => {
  expect(trimTrailingUrlPunctuation(url, next)).toBe(trimmed);
});

test.each([
  ['https://Example.com:81/x', 'example.com'],
  ['mailto:a@b@Example.com?subject=x', 'example.com'],
  ['mailto:nobody', undefined],
  ['mailto:nobody@', undefined],
  ['file:///etc', undefined],
  ['docs/a.md', undefined],
])('%s leads to %s', (url, host) => {
  expect(targetHostname(url)).toBe(host);
});

const SHOP = 'https://shop.com/pay';

test.each([
  [SHOP, SHOP, false],
  ['Pay here', SHOP, false],
  ['Pay at Shop.com', SHOP, false],
  ['Pay at bank.com', SHOP, true],
  ['www.shop.com', SHOP, true],
  ['https://bank.com', SHOP, true],
  [' note: read this', SHOP, true],
  ['банк.рф', SHOP, true],
  ['127.0.0.1', SHOP, true],
  ['127.0.0.1', 'http://127.0.0.1:8080', false],
  ['version 1.2', SHOP, false],
  ['e.g. this', SHOP, false],
  ['shop.com', 'pay.html', true],
  ['me@shop.com', 'mailto:me@shop.com', false],
])('"%s" for %s deceives: %s', (label, url, deceives) => {
  expect(labelMayDeceive(label, url)).toBe(deceives);
});

test('a long label takes no long time', () => {
  const startedAt = getCpuTime();
  for (const part of ['a', 'a.', '1.', 'a-']) labelMayDeceive(part.repeat(50_000), SHOP);
  expect(getCpuTime() - startedAt).toBeLessThan(2_000);
});
