/*
 * Checks to which hosts ghRunner passes on the user's key, and that a login counts only for the
 * chosen host. Both tests replace PATH with the folder of a fake `gh`. The chosen host is module
 * state and the variables belong to the process, so both are reset after each test.
 */
import { createFakePrograms } from '@tarn-code/testkit/programs/createFakePrograms';
import { afterEach, expect, test, vi } from 'vitest';
import { ensureAuthenticated, execGhWithRetry, setGhHost } from './ghRunner.ts';

afterEach(() => {
  setGhHost(undefined);
  vi.unstubAllEnvs();
});

// The key is expected with no chosen host, for github.com and for a host that the environment
// names.
test.each([
  [undefined, {}, 'key'],
  ['github.com', {}, 'key'],
  ['evil.example', {}, undefined],
  ['evil.example', { GH_HOST: 'git.corp.example' }, undefined],
  ['git.corp.example', { GH_HOST: 'git.corp.example' }, 'key'],
  ['git.corp.example', { GITHUB_SERVER_URL: 'https://git.corp.example' }, 'key'],
])('asked for %s with %j in the environment, gh gets the key %s', (host, variables, key) => {
  const programs = createFakePrograms();
  try {
    programs.add('gh', { stdout: '{}', recordsEnv: true });
    const env = { PATH: programs.path, GH_ENTERPRISE_TOKEN: 'key', ...variables };
    for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
    setGhHost(host);
    execGhWithRetry(['api', 'user']);
    expect(programs.calls('gh')[0]?.env?.['GH_ENTERPRISE_TOKEN']).toBe(key);
  } finally {
    programs.remove();
  }
});

// The fake exits with 0 only for the two commands in the pattern, so evil.example fails on both
// tries.
test('nothing is asked of a server at which the user is not logged in', () => {
  const programs = createFakePrograms();
  try {
    const answers = [{ pattern: '^auth status( --hostname github.com)?$', exitCode: 0 }];
    programs.add('gh', { exitCode: 1, answers });
    vi.stubEnv('PATH', programs.path);
    ensureAuthenticated();
    setGhHost('github.com');
    ensureAuthenticated();
    setGhHost('evil.example');
    expect(ensureAuthenticated).toThrow('not authenticated');
  } finally {
    programs.remove();
  }
});
