// What the daemon adds to the work of its agent, when a long session is opened, joined and streamed.
// Started by bench.mjs in a project, with the id of a long session.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { EventBus } from '../packages/acp-bridge/src/events/eventBus.ts';
import { TurnBoundaryCompactionEngine } from '../packages/acp-bridge/src/events/turnCompaction.ts';
import { startAgentChild } from '../packages/acp-bridge/src/process/agentChild.ts';
import { SessionService } from '../packages/core/src/sessions/store/sessionService.ts';
import { TestTranscript } from '../packages/core/src/sessions/testTranscripts.ts';
import { tarnProgram } from '../packages/testkit/src/projectFolder.ts';

const ROUNDS = 7;
const PAGE_SIZE = 200;
const cwd = process.cwd();
const { env } = process;

// The lists come last, because they add 10,000 sessions to the same project, and loading should
// not have to look past those.
await compareLoading(process.argv[2] ?? '');
await compareJoining();
measureStream();
await compareLists();

async function compareLoading(sessionId: string): Promise<void> {
  // The program is started twice, as a bare agent and as a daemon, in the same folder and with the
  // same environment.
  const agent = await startAgentChild({ entryScript: tarnProgram, cwd, env });
  const daemon = await startDaemon();
  const direct: number[] = [];
  const loaded: number[] = [];
  // The first session starts the daemon's agent.
  await daemon.post('/session');
  // The page size is the one that post sends to the daemon, so both sides hand over the same part
  // of the history.
  const _meta = { 'tarn.session.loadReplay': true, 'tarn.session.loadReplayPageSize': PAGE_SIZE };
  const request = { sessionId, cwd, mcpServers: [], _meta };
  for (let round = 0; round < ROUNDS; round++) {
    direct.push(await measure(() => agent.request('session/load', request)));
    // Closed on both sides after each load, outside the timed part, so no round joins a session
    // that is still open.
    await agent.request('session/close', { sessionId });
    loaded.push(await measure(() => daemon.post(`/session/${sessionId}/load`)));
    await fetch(`${daemon.url}/session/${sessionId}`, { method: 'DELETE' });
  }
  daemon.child.kill();
  // The kill and this wait are in one tick, so the exit can't happen before someone listens for
  // it.
  await Promise.all([once(daemon.child, 'exit'), agent.kill()]);
  report('load 5,000 turns', median(loaded), median(direct), '1.3 times the agent alone');
}

async function startDaemon() {
  const child = spawn(process.execPath, [tarnProgram, 'serve', '--port', '0'], {
    cwd,
    env,
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  // The daemon writes its address once it listens, so from here on requests can be sent.
  const [line] = await once(createInterface({ input: child.stdout }), 'line');
  const url = /listening on (\S+)/.exec(String(line))?.[1] ?? '';
  const post = async (path: string) => {
    const headers = { 'Content-Type': 'application/json' };
    const body = JSON.stringify({ historyPageSize: PAGE_SIZE });
    const response = await fetch(url + path, { method: 'POST', headers, body });
    // Read before the status is looked at: a failure needs the text for its message, and a success
    // is timed to the end of its body.
    const text = await response.text();
    if (!response.ok) throw new Error(`${path}: ${text}`);
    return text;
  };
  return { child, url, post };
}

/** Pages in browsers ask for the list every few seconds. */
async function compareLists(): Promise<void> {
  const store = new SessionService(cwd);
  // Written straight to the store, without an agent, before the daemon starts.
  for (let n = 0; n < 10_000; n++)
    new TestTranscript(cwd).turn(`prompt ${n}`, 'Done.').write(store);
  const folder = store.getChatsDir();
  const { child, url } = await startDaemon();
  const path = `${url}/workspace/${encodeURIComponent(cwd)}/sessions?size=50`;
  const read = async (address: string, headers: Record<string, string> = {}) => {
    const response = await fetch(address, { headers });
    return { text: await response.text(), tag: response.headers.get('ETag') ?? '' };
  };
  const times: Record<'disk' | 'first' | 'second' | 'tenth' | 'same' | 'health', number[]> = {
    disk: [],
    first: [],
    second: [],
    tenth: [],
    same: [],
    health: [],
  };
  // Not timed. The first request may do work that no later one has to.
  await read(path);
  for (let round = 0; round < ROUNDS; round++) {
    // The least that a look at the disk costs: the names in the folder and the state of each file.
    // The first page is set against it.
    const look = async () => readdirSync(folder).map(name => statSync(join(folder, name)));
    times.disk.push(await measure(look));
    // Something new is there, so nothing that was read before helps.
    new TestTranscript(cwd).turn('new', 'Done.').write(store);
    times.first.push(await measure(() => read(path)));
    // Read again without timing, for the cursor to page 2 and the tag of the list as it is now.
    let { text, tag } = await read(path);
    for (let page = 2; page <= 10; page++) {
      // Each page holds the cursor to the next, so page 10 is reached only through the nine before
      // it. At 50 to a page, it has the entries 451 to 500.
      const next = `${path}&cursor=${JSON.parse(text).nextCursor}`;
      // Parsing the page before happens outside the timed part.
      const duration = await measure(async () => ({ text } = await read(next)));
      if (page === 2) times.second.push(duration);
      if (page === 10) times.tenth.push(duration);
    }
    // Nothing has been written since the tag was read, so it still fits the list.
    times.same.push(await measure(() => read(path, { 'If-None-Match': tag })));
    times.health.push(await measure(() => read(`${url}/health`)));
  }
  child.kill();
  await once(child, 'exit');
  report(
    '10,000 sessions',
    median(times.first),
    median(times.disk),
    '4 times looking at each file',
  );
  report('10th page', median(times.tenth), median(times.second), 'as the second');
  report('unchanged list', median(times.same), median(times.health), '3 ms more than /health');
}

/** A client gets all that the daemon keeps of a session. */
async function compareJoining(): Promise<void> {
  // No daemon and no agent here: the events go straight into a bus that feeds the engine.
  const { engine, say, bus } = openSession();
  // Enough for a full window.
  for (let turn = 0; turn < 2_000; turn++) {
    // 1,000 words of five characters in each of 2,000 turns, so 10 million characters pass through
    // the engine.
    say('word '.repeat(1_000));
    bus.publish({ type: 'turn_complete', data: { sessionId: 's' } });
  }
  // Taken once and then only written, which is the base. The other side makes the snapshot anew
  // each time and writes it as well, so a ratio of 2 means that making it costs as much as
  // writing.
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
  // Lets the code warm up, or the early words would look slow and hide a growing cost. No turn is
  // ended in between, so all words belong to one: the base is words 10,001 to 20,000, and the last
  // measurement is 90,001 to 100,000.
  sayMany(10_000);
  const early = sayMany(10_000);
  sayMany(70_000);
  report('100,000th word', sayMany(10_000), early, '1.2 times an early one');
}

function openSession() {
  const engine = new TurnBoundaryCompactionEngine();
  // The engine is handed to the bus, so publishing is all that a caller has to do before it takes
  // a snapshot.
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
  // Failures are passed on, so a run that throws gives no time.
  await run();
  return performance.now() - startedAt;
}

function median(values: number[]): number {
  // Seven rounds give index 3, the middle. An empty list gives 0.
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0;
}
