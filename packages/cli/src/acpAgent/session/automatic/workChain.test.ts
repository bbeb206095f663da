/*
 * Checks which work a WorkChain counts as its own, using a real agent registry and a config with
 * replaced getters. What exists when a chain is created belongs to something else, so the place of
 * each constructor call among the other steps decides the results.
 */
import { BackgroundTaskRegistry } from '@tarn-code/core/agents/background/backgroundTaskRegistry';
import { Config } from '@tarn-code/core/config/config';
import { expect, test } from 'vitest';
import { WorkChain } from './workChain.ts';

test('what agents start belongs to the prompt that has led to the first of them', () => {
  const agents = new BackgroundTaskRegistry();
  const start = (agentId: string, parentAgentId?: string) =>
    agents.register({
      agentId,
      description: agentId,
      subagentType: 'any',
      outputFile: '',
      isBackgrounded: true,
      status: 'running',
      startTime: 0,
      abortController: new AbortController(),
      ...(parentAgentId && { parentAgentId }),
    });
  const config = new Config({ targetDir: '/' });
  Object.assign(config, { getBackgroundTaskRegistry: () => agents });
  // Ended, but still on the registry's list, so the chain created next counts it as earlier.
  start('old').status = 'completed';
  const chain = new WorkChain(config, { taskIds: ['waiting'] });
  start('child of old', 'old');
  expect(chain.isRunning()).toBe(false);
  start('new');
  start('child of new', 'new');
  start('grandchild of new', 'child of new');
  // Each names the other as its parent. The walk upwards comes back to where it began and must end
  // there, with neither of them owned.
  start('hen', 'egg');
  start('egg', 'hen');
  const isOurs = (taskId: string) => chain.includes({ kind: 'agent', taskId });
  // 'unknown' was never registered. Nothing marks it as earlier, so only the check against the
  // task list keeps it out.
  const all = [...agents.getAll().map(({ id }) => id), 'waiting', 'unknown'];
  expect(all.filter(isOurs)).toEqual(['new', 'child of new', 'grandchild of new']);
  expect(chain.isRunning()).toBe(true);

  // Created after 'new' and its descendants, so it doesn't own them, and leaveOut takes only 'of
  // the other' from the first chain.
  const other = new WorkChain(config, { taskIds: [] });
  start('of the other');
  chain.leaveOut(other);
  expect([isOurs('new'), isOurs('of the other')]).toEqual([true, false]);
});

test('a prompt waits for the members of its team, and their reports belong to it', () => {
  const config = new Config({ targetDir: '/' });
  const chain = new WorkChain(config, { taskIds: [] });
  const ann = { id: 'ann@team', label: 'ann', status: 'running', startTime: 1 };
  Object.assign(config, { getActiveTeam: () => ({ describeMembers: () => [ann] }) });
  const report = { kind: 'teammate' } as const;
  expect([chain.isRunning(), chain.includes(report)]).toEqual([true, true]);
  // An idle member is no longer waited for but stays on the list, so its report still belongs to
  // the chain.
  ann.status = 'idle';
  expect([chain.isRunning(), chain.includes(report)]).toEqual([false, true]);
  expect(new WorkChain(config, { taskIds: [] }).includes(report)).toBe(false);
});
