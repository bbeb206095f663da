import { BackgroundTaskRegistry } from '@tarn-code/core/agents/background/backgroundTaskRegistry';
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
  const config = {
    getBackgroundTaskRegistry: () => agents,
    getBackgroundShellRegistry: () => undefined,
    getMonitorRegistry: () => undefined,
    getWorkflowRunRegistry: () => undefined,
    getCronScheduler: () => undefined,
  };
  start('old').status = 'completed';
  const chain = new WorkChain(config, { taskIds: ['waiting'] });
  start('child of old', 'old');
  expect(chain.isRunning()).toBe(false);
  start('new');
  start('child of new', 'new');
  start('grandchild of new', 'child of new');
  start('hen', 'egg');
  start('egg', 'hen');
  const isOurs = (taskId: string) => chain.includes({ kind: 'agent', taskId });
  const all = [...agents.getAll().map(({ id }) => id), 'waiting', 'unknown'];
  expect(all.filter(isOurs)).toEqual(['new', 'child of new', 'grandchild of new']);
  expect(chain.isRunning()).toBe(true);

  const other = new WorkChain(config, { taskIds: [] });
  start('of the other');
  chain.leaveOut(other);
  expect([isOurs('new'), isOurs('of the other')]).toEqual([true, false]);
});
