/** The agent as a child of another program, which leaves nothing behind. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { type AgentChildOptions, startAgentChild } from '@tarn-code/acp-bridge/process/agentChild';
import { lookAtProcesses } from '@tarn-code/acp-bridge/process/processWatch';
import { AcpTestClient } from '@tarn-code/testkit/acp/acpClient';
import { createFakeAgent } from '@tarn-code/testkit/acp/fakeAcpAgent';
import { isRunning } from '@tarn-code/testkit/conditions/isRunning';
import { tarnProgram } from '@tarn-code/testkit/projectFolder';
import { expect, test } from 'vitest';
import { buildScript } from './support/runScript.ts';
import { endAfterTest, home, server, useModelAndHome } from './support/scenario.ts';
import { call, DONE } from './support/steps.ts';

useModelAndHome({ signedIn: true, git: false });

const shell = (command: string) => call('run_shell_command', { command });

async function start(options: Partial<AgentChildOptions> = {}) {
  const agent = await startAgentChild({
    entryScript: tarnProgram,
    cwd: home.project,
    env: home.env,
    handlers: {
      'session/request_permission': () => ({
        outcome: { outcome: 'selected', optionId: 'proceed_once' },
      }),
    },
    ...options,
  });
  endAfterTest(async () => {
    agent.killSync();
    await agent.exited;
  });
  const { sessionId } = await agent.request<{ sessionId: string }>('session/new', {
    cwd: home.project,
    mcpServers: [],
  });
  const prompt = (text: string) =>
    agent.request('session/prompt', { sessionId, prompt: [{ type: 'text', text }] });
  return { agent, prompt };
}

const LEAVES_SESSION = 'setsid sleep 600 & echo $! $$ >> pids; wait';

/** Those of the command above. */
async function waitForPids(commands = 1): Promise<number[]> {
  const file = join(home.project, 'pids');
  const read = () => (existsSync(file) ? readFileSync(file, 'utf8').match(/\d+/g) : []) ?? [];
  await expect.poll(() => read().length, { timeout: 10_000 }).toBe(2 * commands);
  const pids = read().map(Number);
  expect(pids.filter(isRunning)).toEqual(pids);
  return pids;
}

test('an agent takes along what has left its session, told to leave or killed by force', async () => {
  const [told, killed] = await Promise.all([start(), start()]);
  server.addSteps(shell(LEAVES_SESSION), shell(LEAVES_SESSION));
  const turns = [told, killed].map(({ prompt }) => prompt('Go').catch(error => error));
  const pids = await waitForPids(2);
  await lookAtProcesses();
  process.kill(killed.agent.pid, 'SIGKILL');
  await told.agent.kill();
  expect(await told.agent.exited).toEqual({ exitCode: 0, signalCode: null });
  await killed.agent.exited;
  await expect.poll(() => pids.filter(isRunning), { timeout: 15_000 }).toEqual([]);
  expect(await Promise.all(turns)).toEqual([expect.any(Error), expect.any(Error)]);
});

/** Runs until the test has ended, at the latest. */
async function startParent(
  options: Pick<AgentChildOptions, 'entryScript' | 'livenessIntervalMs'>,
  env: Record<string, string> = {},
) {
  const parent = spawn(
    process.execPath,
    [buildScript('e2e/support/agentParent.ts'), JSON.stringify(options)],
    { cwd: home.project, env: { ...home.env, ...env } },
  );
  endAfterTest(() => parent.kill('SIGTERM'));
  let log = '';
  parent.stderr.on('data', data => {
    log += data;
  });
  const ended = once(parent, 'exit');
  const [agent] = await once(parent.stdout, 'data');
  return { parent, ended, agent: Number(agent), getLog: () => log };
}

test('a parent that is ended at once leaves nothing of its agent', async () => {
  server.addSteps(shell(LEAVES_SESSION), DONE);
  const { parent, ended, agent } = await startParent({ entryScript: tarnProgram });
  const pids = [agent, ...(await waitForPids())];
  parent.kill('SIGTERM');
  expect(await ended).toEqual([0, null]);
  await expect.poll(() => pids.filter(isRunning)).toEqual([]);
});

test.runIf(process.platform !== 'win32')(
  'an agent that does not react ends with its parent, also when that is killed',
  async () => {
    server.addSteps({ text: 'late', hold: 'never' });
    const file = join(home.project, 'held-up');
    home.write(file, '');
    const { parent, agent } = await startParent(
      { entryScript: tarnProgram },
      { NODE_OPTIONS: `--require=${resolve('e2e/support/holdUp.cjs')}`, HELD_UP_BY: file },
    );
    await server.waitForRequest(1);
    process.kill(agent, 'SIGUSR2');
    endAfterTest(() => isRunning(agent) && process.kill(agent, 'SIGKILL'));
    parent.kill('SIGKILL');
    await expect.poll(() => isRunning(agent), { timeout: 60_000 }).toBe(false);
  },
);

test('a parent that has slept finds its agent alive, and takes it along when it ends', async () => {
  const { parent, ended, agent, getLog } = await startParent({
    ...createFakeAgent(),
    livenessIntervalMs: 300,
  });
  parent.kill('SIGSTOP');
  await delay(2_000);
  parent.kill('SIGCONT');
  await delay(1_000);
  expect(isRunning(agent)).toBe(true);
  expect(getLog()).toBe('');
  parent.kill('SIGHUP');
  expect(await ended).toEqual([null, 'SIGHUP']);
  expect(isRunning(agent)).toBe(false);
});

test('commands of the agent get the variables of the user, and no secret of its parent', async () => {
  const env = { ...home.env, TARN_SERVER_TOKEN: 'abc', MY_TOKEN: 'mine', NODE_ENV: 'test' };
  const { agent, prompt } = await start({ env });
  server.addSteps(shell('env > variables'), DONE);
  await prompt('Go');
  const variables = home.read('variables');
  expect(variables).toMatch(/^MY_TOKEN=mine$/m);
  expect(variables).toMatch(/^NODE_ENV=test$/m);
  expect(variables).not.toMatch(/TARN_SERVER_TOKEN|PARENT_CAPABILITY/);
  expect(agent.capabilities.agentInfo?.name).toBe('tarn');
});

test('an agent that expects its own parent refuses all others', async () => {
  const client = new AcpTestClient({ home, env: { TARN_ACP_PARENT_CAPABILITY: 'right' } });
  for (const _meta of [{}, { 'tarn.daemon.parentCapability': 'wrong' }]) {
    const greeting = client.request('initialize', { protocolVersion: 1, _meta });
    await expect(greeting).rejects.toThrow('could not prove itself');
  }
  const session = client.request('session/new', { cwd: home.project, mcpServers: [] });
  await expect(session).rejects.toThrow('initialized');
  expect(await client.close()).toEqual({ code: 0, signal: null });
});
