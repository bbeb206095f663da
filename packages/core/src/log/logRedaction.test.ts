/*
 * Checks the masking line by line, as exact text, so that what surrounds a credential has to
 * survive, and then its cost on a very long line.
 */
import { getCpuTime } from '@tarn-code/testkit/conditions/cpuTime';
import { expect, test } from 'vitest';
import { redactLogCredentials } from './logRedaction.ts';

// A key in an assignment can match two patterns, yet the mask must not be masked again into
// 'token=[redacted]]'. The last row has to stay as it is: its names end with a bare colon, and its
// at sign follows no '://'.
test.each([
  ['Authorization: Basic dXNlcjpwYXNz', 'Authorization: [redacted]'],
  ['{"authorization":"Bearer abcdefghij"}', '{"authorization":"[redacted]"}'],
  ['sent bearer abcdefghij.klm to host', 'sent bearer [redacted] to host'],
  ['401 for sk-proj-abcdefghijklmnop1234', '401 for [redacted]'],
  ['git: ghp_abcdefghijklmnopqrst failed', 'git: [redacted] failed'],
  ['GET /x?api_key=abc&limit=3', 'GET /x?api_key=[redacted]&limit=3'],
  ['{"apiKey": "abc", "limit": 3}', '{"apiKey": [redacted], "limit": 3}'],
  ['token=sk-abcdefghijklmnop1234 end', 'token=[redacted] end'],
  ['x-api-key: abc', 'x-api-key: [redacted]'],
  ["password='a b' user=me", 'password=[redacted] user=me'],
  ['jwt eyJhbGciOi.eyJzdWIiOi.c2ln end', 'jwt [redacted] end'],
  ['proxy http://me:p@ss@host:8080/path', 'proxy http://[redacted]@host:8080/path'],
  ['Unexpected token: } in a@b.c, key: ctrl+c', 'Unexpected token: } in a@b.c, key: ctrl+c'],
])('%s', (line, expected) => {
  expect(redactLogCredentials(line)).toBe(expected);
});

test('a long line costs no more than its length', () => {
  const startedAt = getCpuTime();
  // Each repeated prefix could begin a match. Scanning on to the end from every one of the 100,000
  // starts would make the cost quadratic.
  redactLogCredentials(
    `${'eyJ'.repeat(100_000)} ${'://'.repeat(100_000)} ${'sk-'.repeat(100_000)}`,
  );
  expect(getCpuTime() - startedAt).toBeLessThan(1_000);
});
