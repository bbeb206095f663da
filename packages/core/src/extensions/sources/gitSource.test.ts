/*
 * Asks the real `git credential fill`, with GITHUB_CREDENTIAL as its settings, and expects the
 * token as the user name for github.com, but no token for a host that merely begins with that
 * name.
 */
import { execFileSync } from 'node:child_process';
import { expect, test } from 'vitest';
import { GITHUB_CREDENTIAL } from '../../git/fetchWithGit.ts';

test.each([
  ['github.com', /^username=a-token$[\s\S]*^password=$/m],
  ['github.com.example', null],
])('git has the token for %s', (host, expected) => {
  let answer = '';
  try {
    const settings = GITHUB_CREDENTIAL.flatMap(setting => ['-c', setting]);
    answer = execFileSync('git', [...settings, 'credential', 'fill'], {
      input: `protocol=https\nhost=${host}\n\n`,
      encoding: 'utf8',
      stdio: 'pipe',
      env: { PATH: process.env['PATH'], GITHUB_TOKEN: 'a-token', GIT_TERMINAL_PROMPT: '0' },
    });
  } catch {
    // Nobody is there who could be asked.
  }
  // When git gives up, `answer` stays empty, which satisfies the second row and fails the first.
  if (expected) expect(answer).toMatch(expected);
  else expect(answer).not.toContain('a-token');
});
