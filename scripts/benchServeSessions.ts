// What the daemon adds to the work of its agent, when a long session is opened, joined and streamed.
// Started by bench.mjs in a project, with the id of a long session.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createInterface } from 'node:readline';
import { EventBus } from '../packages/acp-bridge/src/events/eventBus.ts';
import { TurnBoundaryCompactionEngine } from '../packages/acp-bridge/src/events/turnCompaction.ts';
import { startAgentChild } from '../packages/acp-bridge/src/process/agentChild.ts';
import { tarnProgram } from '../packages/testkit/src/projectFolder.ts';

const ROUNDS = 7;
const PAGE_SIZE = 200;
const cwd = process.cwd();
const { env } = process;

await compareLoading(process.argv[2] ?? '');
await compareJoining();
measureStream();

async function compareLoading(sessionId: string): Promise<void> {
  const agent = await startAgentChild({ entryScript: tarnProgram, cwd, env });
  const daemon = await startDaemon();
  const direct: number[] = [];
  const loaded: number[] = [];
  // The first session starts the daemon's agent.
  await daemon.post('/session');
  const _meta = { 'tarn.session.loadReplay': true, 'tarn.session.loadReplayPageSize': PAGE_SIZE };
  const request = { sessionId, cwd, mcpServers: [], _meta };
  for (let round = 0; round < ROUNDS; round++) {
    direct.push(await measure(() => agent.request('session/load', request)));
    await agent.request('session/close', { sessionId });
    loaded.push(await measure(() => daemon.post(`/session/${sessionId}/load`)));
    await fetch(`${daemon.url}/session/${sessionId}`, { method: 'DELETE' });
  }
  daemon.child.kill();
  await Promise.all([once(daemon.child, 'exit'), agent.kill()]);
  report('load 5,000 turns', median(loaded), median(direct), '1.3 times the agent alone');
}

async function startDaemon() {
  const child = spawn(process.execPath, [tarnProgram, 'serve', '--port', '0'], {
    cwd,
    env,
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  const [line] = await once(createInterface({ input: child.stdout }), 'line');
  const url = /listening on (\S+)/.exec(String(line))?.[1] ?? '';
  const post = async (path: string) => {
    const headers = { 'Content-Type': 'application/json' };
    const body = JSON.stringify({ historyPageSize: PAGE_SIZE });
    const response = await fetch(url + path, { method: 'POST', headers, body });
    const text = await response.text();
    if (!response.ok) throw new Error(`${path}: ${text}`);
    return text;
  };
  return { child, url, post };
}

/** A client gets all that the daemon keeps of a session. */
async function compareJoining(): Promise<void> {
  const { engine, say, bus } = openSession();
  // Enough for a full window.
  for (let turn = 0; turn < 2_000; turn++) {
    say('word '.repeat(1_000));
    bus.publish({ type: 'turn_complete', data: { sessionId: 's' } });
  }
  const answer = engine.snapshot();
  const joined: number[] = [];
  const written: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    joined.push(await measure(async () => JSON.stringify(engine.snapshot())));
    written.push(await measure(async () => JSON.stringify(answer)));
  }
  report('join a session', median(joined), median(written), '2 times writing the answer');
}

/** A word near the end of a long turn costs what one at its beginning does. */
function measureStream(): void {
  const { say } = openSession();
  const sayMany = (count: number) => {
    const startedAt = performance.now();
    for (let index = 0; index < count; index++) say('word ');
    return performance.now() - startedAt;
  };
  sayMany(10_000);
  const early = sayMany(10_000);
  sayMany(70_000);
  report('100,000th word', sayMany(10_000), early, '1.2 times an early one');
}

function openSession() {
  const engine = new TurnBoundaryCompactionEngine();
  const bus = new EventBus(undefined, undefined, engine);
  const say = (text: string) =>
    bus.publish({
      type: 'session_update',
      data: {
        sessionId: 's',
        update: { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text } },
      },
    });
  return { engine, bus, say };
}

function report(name: string, duration: number, base: number, goal: string): void {
  const ratio = (duration / base).toFixed(2);
  console.log(
    `${name.padEnd(16)} ${duration.toFixed(0).padStart(5)} ms  x ${ratio}  (goal: ${goal})`,
  );
}

async function measure(run: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now();
  await run();
  return performance.now() - startedAt;
}

function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0;
}
