/*
 * Puts fake programs on the search path and checks how their output, failure or absence turns into
 * versions and availability.
 */
import { createFakePrograms } from '@tarn-code/testkit/programs/createFakePrograms';
import { expect, test, vi } from 'vitest';
import { getGitVersion, getPackageManagerVersion, isCommandAvailable } from './programVersions.ts';

test('versions of programs that are there, and of one that fails', async () => {
  const programs = createFakePrograms();
  programs.add('git', { stdout: 'git version 2.39.5\n' });
  programs.add('npm', { exitCode: 1 });
  vi.stubEnv('PATH', programs.path);
  try {
    expect(await getGitVersion()).toBe('2.39.5');
    // Exit code 1 makes `execCommand` reject, which `readVersion` turns into `unknown`.
    expect(await getPackageManagerVersion()).toBe('unknown');
    expect(await isCommandAvailable('git')).toEqual({ available: true });
    expect((await isCommandAvailable('no-such-program')).available).toBe(false);
  } finally {
    vi.unstubAllEnvs();
    programs.remove();
  }
});
