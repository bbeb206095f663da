import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createTestHome } from '@tarn-code/testkit/homes/createTestHome';
import { expect, onTestFinished, test, vi } from 'vitest';
import { hideUsedKeys } from '../secrets/usedKeys.ts';
import { hasGitKeys, rememberGitKeys } from './gitKeys.ts';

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
  [
    'extraheader = AUTHORIZATION: basic Ym90OnMzY3JldHdvcmQ= ; of the runner\n[user]',
    'extraheader = AUTHORIZATION: basic [redacted] ; of the runner\n[user]',
  ],
  ['smtpPass = "abcd efgh ijkl mnop"', 'smtpPass = "[redacted]"'],
  ['token = ghp_abcdefghijklmnop # of the hub', 'token = [redacted] # of the hub'],
  ['tokenFile = /home/me/some/long/path-2', undefined],
  ['url = git@host:someone/project-with-a-name-2.git', undefined],
  ['url = ssh://continuous-integration@host/x.git', undefined],
])('of %j, commands show no key', (line, shown = line) => {
  rememberGitKeys(`[core]\n\tbare = false\n\t${line}\n`);
  expect(hideUsedKeys(line)).toBe(shown);
});

// The second begins with a mark that some editors write.
test.each(['[include]', '\ufeff[include]', '[core]\n\ta = b\n\t[includeIf "gitdir:/"]'])(
  'keys are found in the file that %j names',
  section => {
    const { project } = createTestHome();
    const settings = join(project, 'settings');
    writeFileSync(settings, `${section}\n\tpath = " keys"\n`);
    writeFileSync(join(project, ' keys'), '');
    vi.stubEnv('GIT_CONFIG_GLOBAL', settings);
    onTestFinished(() => void vi.unstubAllEnvs());
    expect(hasGitKeys(project)).toBe(false);
    writeFileSync(join(project, ' keys'), '[http]\n\textraheader = Authorization: basic 1a2b3c');
    expect(hasGitKeys(project)).toBe(true);
  },
);
