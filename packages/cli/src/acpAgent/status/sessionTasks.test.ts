/*
 * Checks the document built for a session with a shell, a team member and a scheduled prompt. The
 * array must match in length and order, so an item listed twice, such as a shell that also came
 * through the general list, fails the test.
 */
import { Config } from '@tarn-code/core/config/config';
import { expect, test } from 'vitest';
import { buildSessionTasksStatus } from './sessionTasks.ts';

test('clients see each kind of background work once', () => {
  const config = new Config({ targetDir: '/' });
  const common = { startTime: 5, status: 'running' };
  const ann = { id: 'ann@team', label: 'ann', status: 'idle', startTime: 7 };
  Object.assign(config, {
    getBackgroundShellRegistry: () => ({ getAll: () => [{ ...common, id: 's1', command: 'ls' }] }),
    getActiveTeam: () => ({ describeMembers: () => [ann] }),
    getCronScheduler: () => ({ list: () => [{ id: 'c1', prompt: 'tea' }] }),
  });
  // With the clock at 9 the shell has run 9 - 5 = 4 and the teammate 9 - 7 = 2.
  expect(buildSessionTasksStatus('s', config, { now: 9 })).toMatchObject({
    tasks: [
      { kind: 'schedule', id: 'c1', status: 'scheduled', runtimeMs: 0 },
      { kind: 'shell', id: 's1', runtimeMs: 4 },
      { kind: 'teammate', id: 'ann@team', label: 'ann', status: 'idle', runtimeMs: 2 },
    ],
  });
});
