import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import {
  buildCommandProbeEnv,
  buildProcessEnv,
  connectSocketWithRetry,
  isPathSafe,
  raceStartupAbort,
} from './lspLaunch.ts';

const home = useTestHome();

test('a command of the project stays in the project', () => {
  mkdirSync(join(home.project, 'bin'));
  symlinkSync(home.home, join(home.project, 'out'));
  const isSafe = (command: string) => isPathSafe(command, home.project);
  expect(['clangd', '/usr/bin/clangd', 'bin/server', './bin/server'].filter(isSafe)).toHaveLength(
    4,
  );
  expect(['../server', 'bin/../../server', 'out/server'].filter(isSafe)).toEqual([]);
});

test('a configuration adds to the environment, but not what else a program loads', () => {
  process.env['TARN_SERVER_TOKEN'] = 'secret';
  const env = { A: 'a', PATH: '/x', PYTHONPATH: 'lib', node_options: '-r x', LD_PRELOAD: 'x' };
  expect(buildProcessEnv(env)).toMatchObject({ A: 'a', PATH: '/x', PYTHONPATH: 'lib' });
  for (const built of [buildProcessEnv(env), buildCommandProbeEnv(env), buildProcessEnv({})]) {
    for (const name of ['node_options', 'LD_PRELOAD', 'TARN_SERVER_TOKEN']) {
      expect(built).not.toHaveProperty(name);
    }
  }
  expect(buildCommandProbeEnv(env)).toMatchObject({ A: 'a', PATH: process.env['PATH'] });
});

test('a socket is tried until the time is over or somebody stops it', async () => {
  let attempts = 0;
  const refuse = async () => {
    attempts += 1;
    throw new Error('refused');
  };
  await expect(connectSocketWithRetry(refuse, { port: 1 }, 1_000)).rejects.toThrow(
    /refused|connection timeout/,
  );
  // The pauses grow.
  expect(attempts).toBeGreaterThan(1);
  expect(attempts).toBeLessThan(4);
  const stopped = connectSocketWithRetry(refuse, { port: 1 }, 9_000, AbortSignal.timeout(20));
  await expect(stopped).rejects.toThrow('LSP server startup cancelled');
});

test('what arrives after a cancel is cleaned up', async () => {
  const controller = new AbortController();
  let arrive = (_value: string) => {};
  const late = new Promise<string>(resolve => {
    arrive = resolve;
  });
  const cleaned: string[] = [];
  const race = raceStartupAbort(late, controller.signal, value => cleaned.push(value));
  controller.abort();
  await expect(race).rejects.toThrow('LSP server startup cancelled');
  arrive('connection');
  await expect.poll(() => cleaned).toEqual(['connection']);
});
