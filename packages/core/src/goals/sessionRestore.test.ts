import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test, vi } from 'vitest';
import { BackgroundTaskRegistry } from '../agents/background/backgroundTaskRegistry.ts';
import { BackgroundAgentResumeService } from '../agents/background/resumeService.ts';
import { Config } from '../config/config.ts';
import { deriveConfig } from '../config/derivedConfig.ts';
import { restoreOf } from '../sessions/resume/restoreState.ts';
import { GoalRuntime } from './goalRuntime.ts';
import type { GoalTurnHost } from './goalRuntimeTypes.ts';

useTestHome();

function createGoals(): GoalRuntime & { seen: string[] } {
  const seen: string[] = [];
  const runtime = new GoalRuntime({
    journal: async () => {},
    verify: async () => ({ decision: 'accept', reason: '' }),
    condense: async () => ({ kind: 'stalled', reason: '' }),
  });
  // A real runtime whose methods for restoring, activating and binding are replaced by ones that
  // write to `seen`. The order of the entries is what the tests compare.
  return Object.assign(runtime, {
    seen,
    restore: async (records: readonly unknown[]) => void seen.push(`restore ${records.length}`),
    activateRestoredWork: async () => void seen.push('activate'),
    // `hosts` is declared further down, which works because it is read only when an unbind
    // function runs, long after the module has loaded.
    bindHost: (host: GoalTurnHost) => () => void seen.push(`unbind ${hosts.indexOf(host)}`),
  });
}

/**
 * Two separate objects, so that indexOf can tell which host was unbound.
 */
const hosts = [0, 1].map(
  (): GoalTurnHost => ({ requestTurn() {}, withdrawTurn() {}, giveUpTurn() {} }),
);
const [host, secondHost] = hosts as [GoalTurnHost, GoalTurnHost];

test('what was under way goes on only after the history has been shown', async () => {
  const goals = createGoals();
  const config = new Config();
  config.factories = { goalRuntime: () => goals };
  // Has to be set before initialize: prepareGoalRuntime registers the activation only if it finds
  // a restore under way.
  restoreOf(config).sessionRestoreRuntime = {};
  await config.initialize();
  expect(goals.seen).toEqual([]);
  config.chatRecordingService = undefined;
  const { startPendingGoalRestore } = await import('./sessionGoals.ts');
  startPendingGoalRestore(config);
  expect(await config.getGoalRuntimeReady()).toBe(goals);
  // No session was resumed, so the list of records is empty, hence 0. The runtime is ready here,
  // yet nothing has been activated.
  expect(goals.seen).toEqual(['restore 0']);
  config.finalizeSessionRestore();
  // The first call has cleared the restore state, so the second returns at once and "activate"
  // appears a single time.
  config.finalizeSessionRestore();
  // The activation is started without being awaited, so the test has to poll for it.
  await vi.waitFor(() => expect(goals.seen).toEqual(['restore 0', 'activate']));
});

test('a resume that is given up tells whoever waits for the goals', () => {
  const config = new Config();
  const reject = vi.fn();
  const activate = vi.fn();
  Object.assign(restoreOf(config), {
    rejectGoalRestoreActivation: reject,
    goalRestoreActivation: activate,
  });
  // With no `sessionRestoreRuntime` set this returns early and leaves both callbacks in place for
  // the next call.
  config.finalizeSessionRestore();
  config.clearSessionRestoreProjection();
  expect(reject.mock.calls.flat().map(String)).toEqual([
    'GoalPersistenceUnavailableError: Session restore was abandoned',
  ]);
  // Even with a restore under way again, the old activation must not run, because giving up the
  // resume has dropped it.
  restoreOf(config).sessionRestoreRuntime = {};
  config.finalizeSessionRestore();
  expect(activate).not.toHaveBeenCalled();
});

test('only the newest host of the goals can end its bond', () => {
  const config = new Config();
  expect(() => config.bindGoalTurnHost(host)).toThrow('Goals cannot be saved in this session.');
  const goals = createGoals();
  config.goalRuntime = goals;
  // The runtime must be the config's own property; a derived config is refused although its parent
  // has one.
  expect(() => deriveConfig(config).bindGoalTurnHost(host)).toThrow('Goals cannot be saved');
  const endFirst = config.bindGoalTurnHost(host);
  const endSecond = config.bindGoalTurnHost(secondHost);
  endFirst();
  // This entry comes from binding the second host, which unbinds the first. endFirst itself adds
  // nothing, as its generation is out of date.
  expect(goals.seen).toEqual(['unbind 0']);
  endSecond();
  // Repeating the call is harmless: the host is already gone, so no second "unbind 1" appears.
  endSecond();
  expect(goals.seen).toEqual(['unbind 0', 'unbind 1']);
});

test('the model hears once of agents that have come back', async () => {
  const asked: string[] = [];
  const config = new Config({ sessionId: 'one' });
  const agents = new BackgroundTaskRegistry();
  const service = new BackgroundAgentResumeService(config);
  service.loadPausedBackgroundAgents = async id => {
    asked.push(id);
    return ['a', 'b'].map(agentId =>
      agents.register({
        agentId,
        description: '',
        subagentType: 'x',
        outputFile: '',
        startTime: 0,
        status: 'paused',
        isBackgrounded: true,
        abortController: new AbortController(),
      }),
    );
  };
  service.buildRecoveredBackgroundAgentsModelNotice = count => `${count} agents`;
  config.backgroundAgentResumeService = service;
  // A foreign session id is turned away before the service is asked, as the empty `asked` shows.
  expect(await config.loadPausedBackgroundAgents('other')).toEqual([]);
  expect(asked).toEqual([]);
  expect(await config.loadPausedBackgroundAgents()).toHaveLength(2);
  expect(config.takePendingRecoveredAgentsNotice()).toBe('2 agents');
  expect(config.takePendingRecoveredAgentsNotice()).toBeUndefined();
  // In bare mode the agents are still loaded, but no notice is prepared for the model.
  config.bareMode = true;
  await config.loadPausedBackgroundAgents();
  expect(config.takePendingRecoveredAgentsNotice()).toBeUndefined();
});
