/*
 * Exercises the life of a Config: deriving views from it, starting it, and shutting it down. Each
 * test passes in just the factories it needs, and these push to local arrays, so that the order
 * and number of calls can be compared. The start tests cover shared, aborted and failed calls, and
 * the shutdown tests cover resources that arrive early and steps that throw. All configs work in
 * one temporary folder, which is made before the tests and removed after them.
 */
import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { HookSystem } from '../hooks/hookSystem.ts';
import { ModelsConfig } from '../models/modelsConfig.ts';
import { DEFAULT_MEMORY_PRESSURE_CONFIG } from '../runtime/memoryPressure/memoryPressureConfig.ts';
import { WorkflowRunRegistry } from '../workflows/runRegistry.ts';
import { Config } from './config.ts';
import {
  deriveAgentConfig,
  deriveConfig,
  deriveWorktreeConfig,
  isDerivedConfig,
} from './derivedConfig.ts';
import type { ConfigParameters } from './parameters.ts';

useTestHome();
let folder: string;
beforeAll(() => {
  // The temporary folder can lie behind a symbolic link, as on macOS. The real path is taken so
  // that comparisons with paths a Config may have resolved still hold.
  folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'config-')));
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/** Without the usual services: a test names those it is about. */
function createConfig(parameters: ConfigParameters = {}): Config {
  const config = new Config({ sessionId: 's', targetDir: folder, ...parameters });
  // Set after construction so that a test which names no factories gets none at all.
  config.factories = parameters.factories ?? {};
  return config;
}

describe('derived configs', () => {
  test('read through their bases, and keep what is assigned to them', () => {
    const base = createConfig();
    // An override that is `undefined` counts as not given: `getProxy` still reaches the base.
    const view = deriveConfig(base, { getModel: () => 'small', getProxy: undefined });
    const inner = deriveConfig(view);
    // Assigned after both views were made, which shows that they read through to the base and hold
    // no copy.
    base.proxy = 'http://proxy';
    expect([view.getProxy(), inner.getProxy()]).toEqual(['http://proxy', 'http://proxy']);

    // The setter is inherited, but what it assigns stays on the object it was called on, so view
    // and base still count 0.
    inner.setAutoModeDenialState({ ...inner.getAutoModeDenialState(), totalBlock: 1 });
    // A replacement on the middle view reaches the view derived from it, but not the base, which
    // keeps its -1.
    view.getMaxToolCalls = () => 5;
    expect([inner, view, base].map(it => it.getAutoModeDenialState().totalBlock)).toEqual([
      1, 0, 0,
    ]);
    expect([inner, view, base].map(it => it.getMaxToolCalls())).toEqual([5, 5, -1]);

    // An inherited method meets the replacement.
    expect([inner, view, base].map(it => it.resolvedModelIdentity())).toEqual([
      'small',
      'small',
      '',
    ]);
    expect([inner, view, base].map(isDerivedConfig)).toEqual([true, true, false]);
  });

  test('have their own monitor, read cache and plan-exit event', () => {
    const base = createConfig({ memoryPressureConfig: { ...DEFAULT_MEMORY_PRESSURE_CONFIG } });
    const view = deriveConfig(base);
    // Asked twice, because the view must keep one cache and not make a new one at each call.
    expect(view.getFileReadCache()).toBe(view.getFileReadCache());
    expect(view.getFileReadCache()).not.toBe(base.getFileReadCache());

    expect(view.getMemoryPressureMonitor()).toBe(view.getMemoryPressureMonitor());
    expect(view.getMemoryPressureMonitor()).not.toBe(base.getMemoryPressureMonitor());
    expect(view.memoryPressureConfig).not.toBe(base.memoryPressureConfig);
    // Without a pressure configuration in the base there is no monitor to derive.
    expect(deriveConfig(createConfig()).getMemoryPressureMonitor()).toBeUndefined();

    // Leaving plan mode by hand raises the version on the view alone, so the base does not take
    // the event for its own.
    const planner = deriveConfig(base, { approvalMode: 'plan' });
    planner.setApprovalMode('default');
    expect(planner.getManualPlanExitNoticeEventState().version).toBe(1);
    expect(base.getManualPlanExitNoticeEventState().version).toBe(0);
  });

  test('answer for another folder in getters and fields alike', () => {
    // The base works in the parent folder, so a getter or field that still read through to it
    // would give a different path.
    const base = createConfig({ targetDir: path.dirname(folder) });
    const agent = deriveAgentConfig(base, folder, { customIgnoreFiles: ['.x'] });
    const worktree = deriveWorktreeConfig(base, folder);
    for (const config of [agent.config, worktree]) {
      const folders = [config.getTargetDir(), config.getProjectRoot(), config.targetDir];
      expect(new Set(folders)).toEqual(new Set([folder]));
      expect(config.getFileService().root).toBe(folder);
      expect(config.getWorkspaceContext().getDirectories()).toEqual([folder]);
    }
    expect(agent.config.getFileService()).toBe(agent.fileService);
    expect(base.getTargetDir()).toBe(path.dirname(folder));
  });
});

describe('initialize', () => {
  test('a failed start fails for all who wait, and is not tried again', async () => {
    const made: string[] = [];
    const stopped: string[] = [];
    const config = createConfig({
      factories: {
        // Fails at once, while the factory below is still waiting for a turn of the event loop.
        // That opens the case of a resource registered after the start has already gone wrong.
        skillManager: async () => {
          throw new Error('no skills');
        },
        subagentManager: async () => {
          await new Promise(resolve => setImmediate(resolve));
          made.push('subagents');
          config.addOwnedResource({
            name: 'subagents',
            release: () => void stopped.push('agents'),
          });
          return undefined;
        },
        // Expected not to run: `made` holds no `permissions` below, so a failure keeps the later
        // services from being made.
        permissionManager: () => {
          made.push('permissions');
          return undefined;
        },
      },
    });
    const first = config.initialize();
    const second = config.initialize();
    // Its signal is already aborted, but the start is under way. It gives up its own wait with
    // `gone`, and the other two still learn the real cause.
    const impatient = config.initialize({ signal: AbortSignal.abort(new Error('gone')) });
    await expect(impatient).rejects.toThrow('gone');
    await expect(first).rejects.toThrow('no skills');
    await expect(second).rejects.toThrow('no skills');
    // The first two calls shared one run and its error. A call after the failure gets a different
    // error and starts nothing.
    await expect(config.initialize()).rejects.toThrow('Config was already initialized');
    expect(config.isInitialized()).toBe(false);
    expect(made).toEqual(['subagents']);

    // A failed start still has to be shut down, since the resource of the slow factory is released
    // here.
    await config.shutdown();
    expect(stopped).toEqual(['agents']);
  });

  test('a call that was given up before it began leaves the way free', async () => {
    const config = createConfig();
    const signal = AbortSignal.abort(new Error('gone'));
    await expect(config.initialize({ signal })).rejects.toThrow('gone');
    await expect(deriveConfig(config).initialize()).rejects.toThrow(
      'Derived Configs cannot be initialized',
    );
    // Neither the aborted call nor the refused derived one has used up the single start, so this
    // one succeeds.
    await config.initialize();
    expect(config.isInitialized()).toBe(true);
    await config.shutdown();
    await expect(config.initialize()).rejects.toThrow('Config was already initialized');

    const unused = createConfig();
    await unused.shutdown();
    // A Config that was shut down without ever starting gives another message than one that was
    // started before.
    await expect(unused.initialize()).rejects.toThrow('Config is shutting down');
  });

  test('a folder settled late is activated once, and a failure is final', async () => {
    let reports = 0;
    const config = createConfig({
      provisionalWorkspace: true,
      factories: {
        reportSessionStart: async () => {
          reports++;
          throw new Error('no report');
        },
      },
    });
    await config.initialize();
    // With a provisional workspace, `initialize` leaves the session report and the file discovery
    // to the activation.
    expect([reports, config.fileDiscoveryService]).toEqual([0, undefined]);
    // Both calls are made before either has settled, and they share one run. The third call below
    // gets the same error again without another report.
    const runs = [config.activateProvisionalWorkspace(), config.activateProvisionalWorkspace()];
    for (const run of runs) await expect(run).rejects.toThrow('no report');
    await expect(config.activateProvisionalWorkspace()).rejects.toThrow('no report');
    expect(reports).toBe(1);
    await config.shutdown();
  });
});

test('resources asked for during the start are released after it, once', async () => {
  // Does nothing until the factory has run and put the real resolver in its place.
  let release = () => {};
  const released: string[] = [];
  const config = createConfig({
    factories: {
      skillManager: () =>
        new Promise(resolve => {
          release = () => resolve(undefined);
        }),
    },
  });
  const start = config.initialize();
  config.addOwnedResource({ name: 'watcher', release: () => void released.push('watcher') });
  // Both requests come while the start hangs on the factory. They return without waiting for it,
  // and the watcher stays unreleased.
  await config.shutdownResources(false);
  await config.shutdownResources(false);
  expect(released).toEqual([]);
  // Gives the start a turn to reach the factory. If `release` were still the empty function,
  // `start` would never settle.
  await new Promise(resolve => setImmediate(resolve));
  release();
  await start;
  // Three requests have now been made, yet the watcher is expected once.
  await config.shutdownResources(true);
  expect(released).toEqual(['watcher']);
  await config.shutdown();
});

test('every step of the end runs, and strict callers learn what failed', async () => {
  const steps: string[] = [];
  // Notes the step before it throws, so the list shows that a failing step did run.
  const fail = (step: string) => () => {
    steps.push(step);
    throw new Error(step);
  };
  const config = createConfig({
    factories: {
      hookSystem: session => {
        const fireSessionEndEvent = async () => void steps.push('hooks');
        return Object.assign(new HookSystem(session), { fireSessionEndEvent });
      },
      workflowRunRegistry: () =>
        Object.assign(new WorkflowRunRegistry(), { abortAll: fail('workflows') }),
      telemetry: () => ({
        started: Promise.resolve(),
        changeSession: async () => {},
        shutdown: async () => void steps.push('telemetry'),
      }),
    },
  });
  await config.initialize();
  await config.startService('workflowRunRegistry');
  config.addOwnedResource({ name: 'watcher', release: fail('watcher') });
  const end = config.shutdown({ strictResourceCleanup: true, shutdownTelemetry: false });
  // The errors are gathered in the order of the steps and thrown at the end, so a failure in
  // `workflows` does not keep `watcher` from running.
  await expect(end).rejects.toMatchObject({
    errors: [{ message: 'workflows' }, { message: 'watcher' }],
  });
  // No `telemetry` here, because `shutdownTelemetry` was false.
  expect(steps).toEqual(['hooks', 'workflows', 'watcher']);
  // A second shutdown does what was left: it tries the failed `workflows` again and now ends
  // telemetry, while hooks and watcher are not repeated. Without the strict option the repeated
  // failure does not reject.
  await config.shutdown();
  expect(steps).toEqual(['hooks', 'workflows', 'watcher', 'workflows', 'telemetry']);
});

test('warns of always-loaded texts above a tenth of the window', () => {
  const modelsConfig = new ModelsConfig({ generationConfig: { contextWindowSize: 20_000 } });
  const config = createConfig({ modelsConfig });
  // Four characters count as one token, rounded up. A tenth of the window is 2,000 tokens: 8,000
  // characters give exactly 2,000 and pass, while 8,001 give 2,001 and warn.
  expect(config.buildMemoryContextWarning('x'.repeat(8_000))).toBeUndefined();
  expect(config.buildMemoryContextWarning('x'.repeat(8_001))).toContain(
    "uses about 2,001 tokens, more than 10% of this model's 20,000 token context window.",
  );
  // No window size is set here, so there is nothing to compare with, and even nine million
  // characters bring no warning.
  expect(createConfig().buildMemoryContextWarning('x'.repeat(9_000_000))).toBeUndefined();
});
