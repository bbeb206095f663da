/**
 * What most scenarios begin with: a model that answers by script, a trusted project, and an end to all
 * that a test has started.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import {
  createTestHome,
  type TestHome,
  type TestHomeOptions,
} from '@tarn-code/testkit/homes/createTestHome';
import {
  type ModelServer,
  startModelServer,
} from '@tarn-code/testkit/modelServer/startModelServer';
import {
  createFakePrograms,
  type FakePrograms,
} from '@tarn-code/testkit/programs/createFakePrograms';
import { startTarn, type TarnOptions } from '@tarn-code/testkit/terminal/startTarn';
import type { TerminalDriver } from '@tarn-code/testkit/terminal/terminalDriver';
import { afterAll, afterEach, beforeAll, beforeEach, expect } from 'vitest';

export let server: ModelServer;
export let home: TestHome;

export interface ScenarioOptions extends TestHomeOptions {
  /** False: the user has not been asked about the project yet. */
  trusted?: boolean;
  /** The environment of the user leads to the model. Else each program is told where it is. */
  signedIn?: boolean;
  /**
   * All tests of the file have the same model and home, and programs that were started before the first
   * one go on to the end. For tests that say something about a session or a daemon, not about its start.
   */
  shared?: boolean;
}

const endings: Array<() => unknown> = [];

/**
 * Makes both anew for each test of the file, unless they are shared. Called before the file's own `beforeEach` and `afterEach`,
 * so that these find them.
 */
export function useModelAndHome({
  trusted = true,
  signedIn = false,
  shared = false,
  ...options
}: ScenarioOptions = {}): void {
  const [before, after] = shared ? [beforeAll, afterAll] : [beforeEach, afterEach];
  let own: Scene;
  before(async () => {
    own = { server: await startModelServer(), home: createTestHome(options) };
    enterScene(own);
    if (trusted) home.trustProject();
    if (signedIn) Object.assign(home.env, server.env);
  });

  after(async () => {
    for (const end of endings.splice(0).reverse()) await end();
    await own.server.close();
    own.home.remove();
    // The server refuses, as providers do, a conversation that is not in order.
    expect(server.requests.flatMap(request => request.refusal ?? [])).toEqual([]);
  });
}

export interface Scene {
  server: ModelServer;
  home: TestHome;
}

/** For the rest of the test, model and home are these. */
export function enterScene(scene: Scene): void {
  ({ server, home } = scene);
}

/** Is called when the test has ended, or the file if it shares them, while model and home are still there. The last one comes first. */
export function endAfterTest(end: () => unknown): void {
  endings.push(end);
}

/** What is started in there lives on after the test, until `end` is called. */
export async function startLasting<Program>(
  start: () => Promise<Program>,
): Promise<{ program: Program; end: () => Promise<void> }> {
  const { length } = endings;
  const program = await start();
  const own = endings.splice(length);
  const end = async () => {
    for (const each of own.reverse()) await each();
  };
  return { program, end };
}

/** Opens the interface and waits for its prompt. It is closed after the test. */
export async function openTarn(
  programArguments: string[] = [],
  { env, ...options }: Partial<TarnOptions> = {},
): Promise<TerminalDriver> {
  const terminal = startTarn(programArguments, {
    home,
    env: { ...server.env, ...env },
    columns: 100,
    rows: 30,
    ...options,
  });
  endAfterTest(terminal.close);
  await terminal.waitForText('Type a prompt');
  return terminal;
}

/**
 * Call it between a question and its answer: a question takes no keys that may have been meant for the
 * prompt. It waits for a part of this time only; the rest is for a machine that does other things too.
 */
export function letKeyboardRest(): Promise<void> {
  return wait(1_000);
}

/** One more model, with a key, a list of models or a script of its own. */
export async function startModel(
  ...script: Parameters<typeof startModelServer>
): Promise<ModelServer> {
  const model = await startModelServer(...script);
  endAfterTest(model.close);
  return model;
}

/** Stand-ins for programs of the machine, found by what has their `path`. */
export function makeFakePrograms(): FakePrograms {
  const programs = createFakePrograms();
  endAfterTest(programs.remove);
  return programs;
}

/** From now on the project is a new one, about which the user is asked. */
export function forgetTrust(): void {
  rmSync(join(home.tarnHome, 'trusted-folders.json'));
}
