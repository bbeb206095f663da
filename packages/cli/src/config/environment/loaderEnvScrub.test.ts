/*
 * Checks that loader variables leave an environment object while somebody holds the scrub, and
 * that Termux keeps its own preload. Plain objects stand in for `process.env`, and the platform is
 * passed in.
 */
import { expect, test, vi } from 'vitest';
import { acquireInheritedLoaderEnvScrub, scrubInheritedLoaderEnv } from './loaderEnvScrub.ts';

test('the last of several holders puts the variables back', () => {
  const stderr = vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  const env: NodeJS.ProcessEnv = { NODE_OPTIONS: '--x', LD_PRELOAD: '/a.so', PATH: '/bin' };
  const first = acquireInheritedLoaderEnvScrub(env, 'tarn serve', 'daemon');
  const second = acquireInheritedLoaderEnvScrub(env, 'tarn serve', 'daemon');
  expect(first.removedKeys).toEqual(['NODE_OPTIONS', 'LD_PRELOAD']);
  expect(stderr.mock.calls.join()).toContain('will not inherit them: NODE_OPTIONS, LD_PRELOAD\n');
  stderr.mockRestore();
  first.release();
  // A repeated release must not count: two holders less two would be zero, and the variables would
  // return while `second` still holds them.
  first.release();
  expect(env).toEqual({ PATH: '/bin' });
  // A value set in the meantime outranks the saved `/a.so`.
  env['LD_PRELOAD'] = '/new.so';
  second.release();
  expect(env).toEqual({ PATH: '/bin', LD_PRELOAD: '/new.so', NODE_OPTIONS: '--x' });
});

test.each([
  ['android', '/usr/lib/libexec.so', []],
  ['android', '/usr/lib/../../tmp/evil.so', ['LD_PRELOAD']],
  ['linux', '/usr/lib/libexec.so', ['LD_PRELOAD']],
] as const)('on %s a preload of %s: removed %j', (platform, file, removed) => {
  const env = { PREFIX: '/usr', LD_PRELOAD: file };
  expect(scrubInheritedLoaderEnv(env, undefined, platform)).toEqual(removed);
});
