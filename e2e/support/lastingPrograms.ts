/**
 * Programs that live on from test to test, for tests that say nothing about a start: it costs more than
 * most of them. Each test still has a script, its requests and a session of its own. Home and model
 * are those of the program, so what a test writes into the home must not change what the others see.
 */
import type { AcpClientOptions, AcpTestClient } from '@tarn-code/testkit/acp/acpClient';
import { createTestHome } from '@tarn-code/testkit/homes/createTestHome';
import { startModelServer } from '@tarn-code/testkit/modelServer/startModelServer';
import type { TerminalDriver } from '@tarn-code/testkit/terminal/terminalDriver';
import { afterAll, onTestFailed } from 'vitest';
import { connect } from './acpClients.ts';
import { startDaemon, type TestDaemon } from './daemon.ts';
import { enterScene, openTarn, type Scene, startLasting } from './scenario.ts';
import { beginSession } from './sharedTarn.ts';

interface Lasting extends Scene {
  program: unknown;
  end: () => Promise<void>;
}

const lasting = new Map<string, Lasting>();

afterAll(async () => {
  for (const name of lasting.keys()) await endLasting(name);
});

/** The interface with an empty session. The test leaves no dialog open and nothing at work. */
export async function takeWindow(...programArguments: string[]): Promise<TerminalDriver> {
  const name = `window ${programArguments.join(' ')}`;
  const isNew = !lasting.has(name);
  const terminal = await take(name, () => openTarn(programArguments));
  if (!isNew) await beginSession(terminal);
  return terminal;
}

/** An agent that speaks with an editor. What it has said to earlier tests is forgotten. */
export async function takeAgent(answer?: AcpClientOptions['answer']): Promise<AcpTestClient> {
  const client = await take('agent', () => connect({ answer: question => answerNow(question) }));
  answerNow = answer ?? (() => 'proceed_once');
  client.frames.length = 0;
  return client;
}

let answerNow: NonNullable<AcpClientOptions['answer']>;

export function takeDaemon(): Promise<TestDaemon> {
  return take('daemon', () => startDaemon());
}

/** After a failure the next test gets a new one. */
async function take<Program>(name: string, start: () => Promise<Program>): Promise<Program> {
  onTestFailed(() => endLasting(name));
  const known = lasting.get(name);
  if (known) {
    enterScene(known);
    known.server.reset();
    return known.program as Program;
  }
  const scene = { server: await startModelServer(), home: createTestHome() };
  scene.home.trustProject();
  Object.assign(scene.home.env, scene.server.env);
  enterScene(scene);
  lasting.set(name, { ...scene, program: undefined, end: async () => {} });
  const { program, end } = await startLasting(start);
  lasting.set(name, { ...scene, program, end });
  return program;
}

async function endLasting(name: string): Promise<void> {
  const known = lasting.get(name);
  lasting.delete(name);
  await known?.end();
  await known?.server.close();
  known?.home.remove();
}
