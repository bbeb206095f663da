// Compares an agent that runs as a child of a daemon with one that the protocol's own library drives.
import { type ChildProcess, spawn } from 'node:child_process';
import { Readable, Writable } from 'node:stream';
import { setTimeout as delay } from 'node:timers/promises';
import { client, ndJsonStream } from '@agentclientprotocol/sdk';
import { startAgentChild } from '../packages/acp-bridge/src/process/agentChild.ts';
import { AcpTestClient } from '../packages/testkit/src/acp/acpClient.ts';
import {
  createFakeAgent,
  type FakeAgentBehaviour,
} from '../packages/testkit/src/acp/fakeAcpAgent.ts';
import { createTestHome } from '../packages/testkit/src/homes/createTestHome.ts';
import { tarnProgram } from '../packages/testkit/src/projectFolder.ts';

/**
 * Odd, so that the median is a value that was really measured: of 9 sorted values it takes index
 * 4.
 */
const ROUNDS = 9;
/**
 * The count has to be the one that checkCount expects, or the two receiving runs throw.
 */
const UPDATES: FakeAgentBehaviour = { onPrompt: { updates: { count: 100_000 } } };
/**
 * Divided by the size of one update this gives 1,000,000,000 / 20,000 = 50,000 updates for
 * measureSlowParent.
 */
const FLOOD_BYTES = 1_000_000_000;
const FLOOD_UPDATE_BYTES = 20_000;

const home = createTestHome();
try {
  await compare('agent child', 1.15, startOwn, startOfficial);
  await compare('100,000 updates', 0.5, receiveOwn, receiveOfficial);
  const grown = Math.round((await measureSlowParent()) / 1_048_576);
  console.log(`1 GB of updates  ${String(grown).padStart(5)} MB         (goal: 200 MB)`);
} finally {
  home.remove();
}

/** Each run gives its duration. They take turns, so that other work on the machine slows both. */
async function compare(
  name: string,
  goal: number,
  runOwn: () => Promise<number>,
  runOfficial: () => Promise<number>,
): Promise<void> {
  const own: number[] = [];
  const official: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    own.push(await runOwn());
    official.push(await runOfficial());
  }
  // The ratio is that of the two medians, so one slow round hardly moves it. The goal is only
  // printed: medians of 120 ms and 100 ms give 1.20, and the bench goes on even if the goal was
  // 1.15.
  const ratio = (median(own) / median(official)).toFixed(2);
  console.log(
    `${name.padEnd(16)} ${median(own).toFixed(0).padStart(5)} ms  x ${ratio}  (goal: ${goal} times the library)`,
  );
}

async function startOwn(): Promise<number> {
  const startedAt = performance.now();
  const options = { entryScript: tarnProgram, cwd: home.project, env: home.env };
  const agent = await startAgentChild(options);
  // Taken before the kill, so that stopping the agent doesn't count. Waiting for its exit then
  // keeps it from running beside the next round.
  const duration = performance.now() - startedAt;
  agent.killSync();
  await agent.exited;
  return duration;
}

async function startOfficial(): Promise<number> {
  const startedAt = performance.now();
  const agent = await AcpTestClient.start({ home, isDaemon: true });
  const duration = performance.now() - startedAt;
  agent.child.kill('SIGKILL');
  await agent.ended;
  return duration;
}

async function receiveOwn(): Promise<number> {
  let count = 0;
  const agent = await startAgentChild({
    ...createFakeAgent(UPDATES),
    cwd: home.project,
    env: home.env,
    onNotification: () => void count++,
  });
  // The clock starts once the agent is up, as the updates are measured here and not the start.
  const startedAt = performance.now();
  await agent.request('session/prompt', { sessionId: 's', prompt: [] });
  const duration = performance.now() - startedAt;
  agent.killSync();
  await agent.exited;
  return checkCount(count, duration);
}

async function receiveOfficial(): Promise<number> {
  let count = 0;
  const child = startFake(UPDATES);
  const app = client({ name: 'bench' }).onNotification('session/update', () => void count++);
  const { agent } = app.connect(
    ndJsonStream(
      Writable.toWeb(child.stdin!) as WritableStream<Uint8Array>,
      Readable.toWeb(child.stdout!) as ReadableStream<Uint8Array>,
    ),
  );
  // The handshake is done by hand and ahead of the clock, so that the time covers the prompt
  // alone, as in receiveOwn.
  await agent.request('initialize', { protocolVersion: 1 });
  const startedAt = performance.now();
  await agent.request('session/prompt', { sessionId: 's', prompt: [] });
  const duration = performance.now() - startedAt;
  child.kill();
  return checkCount(count, duration);
}

function checkCount(count: number, duration: number): number {
  // A run that lost updates would look quick, so it ends the bench instead of giving a time.
  if (count !== 100_000) throw new Error(`${count} updates have come.`);
  return duration;
}

function startFake(behaviour: FakeAgentBehaviour): ChildProcess {
  const { entryScript, args } = createFakeAgent(behaviour);
  const options = { cwd: home.project, env: home.env };
  // Without a stdio option spawn makes pipes of the streams, which receiveOfficial relies on where
  // it asserts stdin and stdout.
  return spawn(process.execPath, [entryScript, '--acp', ...args], options);
}

/** Gives by how much the memory of this process grows. */
async function measureSlowParent(): Promise<number> {
  const count = FLOOD_BYTES / FLOOD_UPDATE_BYTES;
  const agent = await startAgentChild({
    ...createFakeAgent({ onPrompt: { updates: { count, bytes: FLOOD_UPDATE_BYTES } } }),
    cwd: home.project,
    env: home.env,
    // A handler that takes 200 ms makes this parent slow, so updates that pile up in this process
    // show as memory.
    onNotification: () => delay(200),
  });
  const before = process.memoryUsage.rss();
  let most = before;
  // Memory can fall again before the prompt is answered, so the highest reading counts and not the
  // last.
  const timer = setInterval(() => {
    most = Math.max(most, process.memoryUsage.rss());
  }, 20);
  await agent.request('session/prompt', { sessionId: 's', prompt: [] });
  clearInterval(timer);
  agent.killSync();
  await agent.exited;
  return most - before;
}

function median(values: number[]): number {
  // The comparison is needed because sorting without one goes by text, with 10 before 9. An empty
  // list gives 0.
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0;
}
