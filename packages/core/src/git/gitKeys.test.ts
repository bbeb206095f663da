import { expect, test } from 'vitest';
import { hideUsedKeys } from '../secrets/usedKeys.ts';
import { rememberGitKeys } from './gitKeys.ts';

test.each([
  ['url = https://0123456789abcdef@host/x.git', 'url = https://[redacted]@host/x.git'],
  [
    '[url "https://x-access-token:ghs_abcdefghijklmnop@host/"]',
    '[url "https://x-access-token:[redacted]@host/"]',
  ],
  ['url = https://bob:Tr0ub4dor@host/x.git', 'url = https://bob:[redacted]@host/x.git'],
  [
    'extraheader = "AUTHORIZATION: basic eC1hY2Nlc3M6dG9r"',
    'extraheader = "AUTHORIZATION: basic [redacted]"',
  ],
  ['url = git@host:someone/project-with-a-name-2.git', undefined],
  ['url = ssh://continuous-integration@host/x.git', undefined],
])('of %j, commands show no key', (line, shown = line) => {
  rememberGitKeys(`[core]\n\tbare = false\n\t${line}\n`);
  expect(hideUsedKeys(line)).toBe(shown);
});
