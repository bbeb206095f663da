/*
 * Pins down with a table which parts of a text are masked and which lookalikes stay, such as an at
 * sign in a path or query, or `author` as a parameter name. A second test bounds the processor
 * time for a long text.
 */
import { getCpuTime } from '@tarn-code/testkit/conditions/cpuTime';
import { expect, test } from 'vitest';
import { redactUrlCredentials } from './redactUrl.ts';

test.each([
  ['git clone https://u:p@ss@h/x.git && ls', 'git clone https://h/x.git && ls'],
  ['HTTPS://token@h?q=a@b', 'HTTPS://h?q=a@b'],
  ['["https://a.b","c@d"]', '["https://a.b","c@d"]'],
  ['https://h/@scope/name', 'https://h/@scope/name'],
  [
    'https://h/x?page=2&api_key=K&X-Amz-Signature=S#access_token=T',
    'https://h/x?page=2&api_key=[redacted]&X-Amz-Signature=[redacted]#access_token=[redacted]',
  ],
  [
    'https://h/x?access_token?=T&a?key=K??&b',
    'https://h/x?access_token?=[redacted]&a?key=[redacted]&b',
  ],
  ['https://h/x?keyword=a&author=b, token=c', 'https://h/x?keyword=a&author=b, token=c'],
  ['git@h:owner/name.git', 'git@h:owner/name.git'],
])('%s', (text, redacted) => {
  expect(redactUrlCredentials(text)).toBe(redacted);
});

test('a long text costs no more than its length', () => {
  const start = getCpuTime();
  // Both halves punish a pattern that scans again from each position: 400,000 characters that
  // could begin a scheme, then 700,000 in which schemes follow each other without a blank.
  redactUrlCredentials(`${'a.'.repeat(200_000)} ${'http://'.repeat(100_000)}`);
  expect(getCpuTime() - start).toBeLessThan(1000);
});
