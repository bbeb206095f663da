/*
 * Runs a table of single pieces of work through the lists, to fix which are bound to the session
 * and which must end before it is left. Each row describes a service as plain data; the body turns
 * that into getters on a real config, so the rules of `backgroundWork.ts` themselves decide,
 * without real registries.
 */
import { expect, test } from 'vitest';
import { Config } from '../../config/config.ts';
import {
  type BackgroundWorkItem,
  listBackgroundWork,
  listBlockingWork,
  listBoundWork,
} from './backgroundWork.ts';

// An empty category means that nothing is bound. The reminder is where the two lists differ: it is
// bound as 'cron', yet blocks nothing.
test.each<[work: string, getters: object, bound: string | undefined, blocksLeaving: boolean]>([
  ['an idle teammate', { getActiveTeam: { describeMembers: [{ status: 'idle' }] } }, 'agent', true],
  ['one that ended', { getActiveTeam: { describeMembers: [{ status: 'completed' }] } }, '', false],
  [
    'a contestant whose result waits',
    { getArenaManager: { getAgentStates: [{ status: 'completed', model: {} }] } },
    'agent',
    true,
  ],
  ['a shell', { getBackgroundShellRegistry: { getAll: [{ status: 'running' }] } }, 'shell', true],
  ['a paused run', { getWorkflowRunRegistry: { list: [{ status: 'paused' }] } }, 'workflow', true],
  // It goes on when the session is resumed.
  [
    'a paused agent',
    { getBackgroundTaskRegistry: { getAll: [{ status: 'paused', description: '' }] } },
    '',
    false,
  ],
  ['a reminder', { getCronScheduler: { list: [{ prompt: 'tea' }] } }, 'cron', false],
  // It belongs to the project.
  [
    'a durable schedule',
    { getCronScheduler: { list: [{ prompt: 'x', durable: true }] } },
    '',
    false,
  ],
])('%s', (_work, getters, category, blocksLeaving) => {
  const config = new Config({ targetDir: '/' });
  for (const [getter, methods] of Object.entries(getters)) {
    // `{ getAll: [x] }` becomes a service whose `getAll()` gives `[x]`.
    const service = Object.entries(methods).map(([name, entries]) => [name, () => entries]);
    Object.assign(config, { [getter]: () => Object.fromEntries(service) });
  }
  // An ended entry is listed too; only the later lists drop it.
  expect(listBackgroundWork(config)).toHaveLength(1);
  expect(listBoundWork(config).map(item => item.category)).toEqual(category ? [category] : []);
  const blocking: BackgroundWorkItem[] = listBlockingWork(config);
  expect(blocking).toHaveLength(blocksLeaving ? 1 : 0);
});
