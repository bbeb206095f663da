/*
 * Pins down the edges of both parsers: times are held between 1,000 and 600,000 ms, "5e3" isn't
 * plain digits and gives the default, unknown kinds drop out.
 */
import { expect, test } from 'vitest';
import { parsePoolDrainMs, parsePooledTransports } from './mcpPoolSettings.ts';

test.each([
  ['0', 1_000],
  ['999999999', 600_000],
  [' 5000 ', 5_000],
  ['5e3', 30_000],
  ['', 30_000],
])('connections are kept for %j -> %d ms', (text, ms) => {
  expect(parsePoolDrainMs(text)).toBe(ms);
});

test.each([
  ['SSE, http, ws', ['http', 'sse']],
  ['ws', undefined],
  ['', undefined],
])('the shared kinds of %j', (text, kinds) => {
  const parsed = parsePooledTransports(text);
  expect(parsed && [...parsed]).toEqual(kinds);
});
