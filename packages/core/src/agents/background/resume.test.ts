/*
 * Covers how agents of an earlier run come back: messages that arrive during a start, what is
 * restored from their records, and which flags and fork settings are kept. Records go through the
 * real writing and reading functions in a test home. Only the launch is replaced, by one that the
 * first test completes by hand through two arrays it shares with the mock.
 */
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test, vi } from 'vitest';
import type { Config } from '../../config/config.ts';
import { Storage } from '../../config/storage/storage.ts';
import { type AgentMeta, getAgentMetaPath, writeAgentMeta } from '../records/agentMeta.ts';
import type { AgentLaunch } from '../runtime/launchAgent.ts';
import { applyPersistedCliFlagOverrides } from '../runtime/persistedCliFlags.ts';
import { BackgroundTaskRegistry } from './backgroundTaskRegistry.ts';
import { loadForkStart, saveForkStart } from './resumeFork.ts';
import { BackgroundAgentResumeService } from './resumeService.ts';

/**
 * Vitest moves `vi.mock` above the imports, so the arrays that its factory refers to are made with
 * `vi.hoisted`.
 */
const launches = vi.hoisted(() => [] as Array<{ prompt: string; start: () => void }>);
const delivered = vi.hoisted(() => [] as string[]);
// A real agent needs a model, and starts too soon for a message in between.
vi.mock('../runtime/launchAgent.ts', () => ({
  // The promise stays open until the test calls `start`, and with it the operation in the service,
  // so a message sent meanwhile has to be queued.
  launchAgent: (_config: Config, { prompt }: AgentLaunch) =>
    new Promise(resolve => {
      const entry = { deliver: (message: string) => void delivered.push(message) };
      launches.push({ prompt, start: () => resolve({ entry }) });
    }),
}));

const home = useTestHome();

/**
 * Registry and storage are made once per session: what loading registers must be there when the
 * same config is asked again on resuming.
 */
function openSession(): Config {
  const registry = new BackgroundTaskRegistry();
  const storage = new Storage(home.project);
  return {
    getSessionId: () => 's',
    getStorage: () => storage,
    getBackgroundTaskRegistry: () => registry,
    getSubagentManager: () => ({ findSubagentByName: async () => ({ name: 'helper' }) }),
  } as unknown as Config;
}

/**
 * A record that still says 'running' is what an interrupted agent leaves behind; loading turns it
 * into 'paused'.
 */
const left: AgentMeta = {
  agentId: 'a',
  agentType: 'helper',
  description: 'x',
  prompt: 'look',
  status: 'running',
  approvalMode: 'default',
  startTime: 1,
  lastUpdatedAt: '',
  toolUseId: 'call_1',
};

test('what is written to an agent while it is being started again reaches it, in order', async () => {
  const config = openSession();
  await writeAgentMeta(getAgentMetaPath(config, 'a'), left);
  const service = new BackgroundAgentResumeService(config);
  expect(await service.loadPausedBackgroundAgents('s')).toHaveLength(1);
  // The blank message is trimmed to nothing. It joins the run of 'first' and adds no text, so two
  // calls give one launch.
  const runs = ['first', ' '].map(message => service.resumeBackgroundAgent('a', message));
  await vi.waitFor(() => expect(launches).toHaveLength(1));
  // The launch has already taken 'first' as its prompt, so 'second' waits in the queue and is
  // delivered once `start` has been called.
  runs.push(service.resumeBackgroundAgent('a', 'second'));
  launches[0]?.start();
  await Promise.all(runs);
  expect([launches.map(({ prompt }) => prompt), delivered]).toEqual([['first'], ['second']]);
});

test('of agents that have ended a later run knows what they took, and of all the call they belong to', async () => {
  const config = openSession();
  const stats = { totalTokens: 9, outputTokens: 4, toolUses: 2, durationMs: 1_000 };
  const step = { name: 'Read', description: 'a.txt', at: 5 };
  const ended = { ...left, status: 'completed' as const, stats };
  // The first activity of b lacks its description and time, and is dropped alone. One null count
  // in c costs it all its stats. The last one, d, was interrupted, so no summary is put on its
  // entry.
  const metas = [
    { ...ended, agentId: 'b', recentActivities: [{ name: 'Read' } as never, step] },
    { ...ended, agentId: 'c', startTime: 2, stats: { ...stats, toolUses: null } as never },
    { ...left, agentId: 'd', startTime: 3 },
  ];
  for (const meta of metas) await writeAgentMeta(getAgentMetaPath(config, meta.agentId), meta);
  await new BackgroundAgentResumeService(config).loadPausedBackgroundAgents('s');
  const entries = config.getBackgroundTaskRegistry()!.getAll();
  expect(entries.map(entry => [entry.toolUseId, entry.stats, entry.recentActivities])).toEqual([
    ['call_1', stats, [step]],
    ['call_1', undefined, []],
    ['call_1', undefined, []],
  ]);
});

test('an agent that goes on in a later run is trusted no more than then, and no more than now', () => {
  const own = {
    getBareMode: () => false,
    isSafeMode: () => true,
    getMaxSubagentDepth: () => 2,
  } as Config;
  // The stricter value wins on each side: bare mode comes from the record, safe mode from the
  // session, and of the depths 2 and 5 the smaller stays.
  applyPersistedCliFlagOverrides(own, { bare: true, safeMode: false, maxSubagentDepth: 5 });
  expect([own.getBareMode(), own.isSafeMode(), own.getMaxSubagentDepth()]).toEqual([true, true, 2]);
  applyPersistedCliFlagOverrides(own, { maxSubagentDepth: 1 });
  expect(own.getMaxSubagentDepth()).toBe(1);
});

test('what is kept of a fork does not say where its requests go', async () => {
  const config = openSession();
  const generationConfig = { temperature: 1, httpOptions: { baseUrl: 'http://elsewhere' } };
  // Saving takes out only the abort signal, so `httpOptions` does reach the file, and it is the
  // loading that leaves it out.
  await saveForkStart(config, 'f', { generationConfig, initialMessages: [], message: [] });
  const { fork } = await loadForkStart(config, 'f', 'go on', []);
  expect(fork.generationConfig).toEqual({ temperature: 1 });
});
