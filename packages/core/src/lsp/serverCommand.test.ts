/*
 * Tests the path check against real directories and a real link, and the two environment builders
 * against variables of which some must pass and some must be dropped.
 */
import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { buildCommandProbeEnv, buildProcessEnv, isPathSafe } from './serverCommand.ts';

const home = useTestHome();

test('a command of the project stays in the project', () => {
  mkdirSync(join(home.project, 'bin'));
  symlinkSync(home.home, join(home.project, 'out'));
  const isSafe = (command: string) => isPathSafe(command, home.project);
  expect(['clangd', '/usr/bin/clangd', 'bin/server', './bin/server'].filter(isSafe)).toHaveLength(
    4,
  );
  // The first two leave the project by their text alone. out/server looks as if it lay inside, and
  // fails only because the link out leads to the home directory.
  expect(['../server', 'bin/../../server', 'out/server'].filter(isSafe)).toEqual([]);
});

test('a configuration adds to the environment, but not what else a program loads', () => {
  process.env['TARN_SERVER_TOKEN'] = 'secret';
  const env = { A: 'a', PATH: '/x', PYTHONPATH: 'lib', node_options: '-r x', LD_PRELOAD: 'x' };
  expect(buildProcessEnv(env)).toMatchObject({ A: 'a', PATH: '/x', PYTHONPATH: 'lib' });
  // TARN_SERVER_TOKEN comes from process.env and not from env, so even the build from an empty
  // configuration has to drop it.
  for (const built of [buildProcessEnv(env), buildCommandProbeEnv(env), buildProcessEnv({})]) {
    for (const name of ['node_options', 'LD_PRELOAD', 'TARN_SERVER_TOKEN']) {
      expect(built).not.toHaveProperty(name);
    }
  }
  expect(buildCommandProbeEnv(env)).toMatchObject({ A: 'a', PATH: process.env['PATH'] });
});
