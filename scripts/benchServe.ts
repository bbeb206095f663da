// What it costs that several clients share an agent, in a bridge and over HTTP.
import { once } from 'node:events';
import { connect } from 'node:net';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { WebSocket } from 'ws';
import {
  type AcpSessionBridge,
  createAcpSessionBridge,
} from '../packages/acp-bridge/src/bridge/acpSessionBridge.ts';
import { startAgentChild } from '../packages/acp-bridge/src/process/agentChild.ts';
import { DaemonClient } from '../packages/cli/src/daemonClient/daemonClient.ts';
import { runTarnServe } from '../packages/cli/src/serve/runner/runTarnServe.ts';
import { parseServeOptions } from '../packages/cli/src/serve/runner/serveOptions.ts';
import { loadTerminalModule } from '../packages/core/src/shell/execution/terminalRun.ts';
import { AcpTestClient } from '../packages/testkit/src/acp/acpClient.ts';
import {
  createFakeAgent,
  type FakeAgentBehaviour,
} from '../packages/testkit/src/acp/fakeAcpAgent.ts';
import { createTestHome } from '../packages/testkit/src/homes/createTestHome.ts';
import { startModelServer } from '../packages/testkit/src/modelServer/startModelServer.ts';
import { tarnProgram } from '../packages/testkit/src/projectFolder.ts';

/**
 * Odd, so the median is one of the measured values.
 */
const ROUNDS = 9;
const COUNT = 10_000;
const UPDATES: FakeAgentBehaviour = { onPrompt: { updates: { count: COUNT } } };
const FLOOD: FakeAgentBehaviour = {
  onPrompt: { updates: { count: 5_000, bytes: 20_000 } },
};

const home = createTestHome();
/**
 * Errors alone are printed, so that nothing else mixes with the figures.
 */
const log = { debug() {}, info() {}, warn() {}, error: console.error };
try {
  // One after the other, so no measurement runs beside another. The terminals come last: they set
  // TARN_HOME for this whole process, and nothing sets it back.
  await compareBridge();
  await compareStreams();
  await compareEditors();
  await measureStuckClient();
  await compareFirstWords();
  await measureSessions();
  await compareStatus();
  await compareFiles();
  await compareTerminals();
} finally {
  home.remove();
}

/** Updates to one subscriber and to ten, beside an agent whose updates are only counted. */
async function compareBridge(): Promise<void> {
  // The three kinds take turns within a round, so a machine that slows down in between slows them
  // alike.
  const durations: Record<'plain' | 'one' | 'ten', number[]> = { plain: [], one: [], ten: [] };
  for (let round = 0; round < ROUNDS; round++) {
    durations.plain.push(await countUpdates());
    durations.one.push(await shareUpdates(1));
    durations.ten.push(await shareUpdates(10));
  }
  report('bridge, 1 client', durations.one, durations.plain, 1.3);
  report('bridge, 10', durations.ten, durations.plain, 2);
}

/**
 * The base of the bridge figures: the same agent, started directly, with a handler that does
 * nothing but count down.
 */
async function countUpdates(): Promise<number> {
  let left = COUNT;
  const agent = await startAgentChild({
    ...createFakeAgent(UPDATES),
    cwd: home.project,
    env: home.env,
    onNotification: () => void left--,
  });
  // The agent is already running, so its start is not in the time.
  const startedAt = performance.now();
  await agent.request('session/prompt', { sessionId: 's', prompt: [] });
  const duration = performance.now() - startedAt;
  // Gone before the next measurement starts, so it takes no time from it.
  agent.killSync();
  await agent.exited;
  // The count has to be back at 0 when the prompt is answered. A missing update leaves it above, a
  // doubled one below, and either would make the base worthless.
  if (left !== 0) throw new Error(`${left} updates have not come.`);
  return duration;
}

async function shareUpdates(clients: number): Promise<number> {
  // Same agent and same updates as the base, now behind a bridge. The ring has room for the 10,000
  // updates and 100 events more.
  const bridge = createAcpSessionBridge({
    boundWorkspace: home.project,
    startAgent: client =>
      startAgentChild({
        ...createFakeAgent(UPDATES),
        cwd: home.project,
        env: home.env,
        ...client,
      }),
    limits: { ringSize: COUNT + 100 },
    log() {},
  });
  const { sessionId } = await bridge.spawnOrAttach({ workspaceCwd: home.project });
  // Each follower runs up to its first await right here, so it has subscribed before the prompt is
  // sent and misses no update.
  const followers = Array.from({ length: clients }, () => follow(bridge, sessionId));
  const startedAt = performance.now();
  await bridge.sendPrompt(sessionId, { prompt: [] });
  // The slowest follower ends the time, not the answer to the prompt.
  await Promise.all(followers);
  const duration = performance.now() - startedAt;
  bridge.killAllSync();
  return duration;
}

async function follow(bridge: AcpSessionBridge, sessionId: string): Promise<void> {
  // Twice as many places as there are updates, so a follower that falls behind by the whole turn
  // still has room. Returning from the loop also ends the subscription.
  for await (const { type } of bridge.subscribeEvents(sessionId, { maxQueued: 2 * COUNT })) {
    if (type === 'turn_complete') return;
  }
}

/** The JSON of an event is made once for all, so ten clients cost little more than one. */
async function compareStreams(): Promise<void> {
  const one: number[] = [];
  const ten: number[] = [];
  // One daemon serves both sides of the comparison, and each call of stream opens a session of its
  // own, so no stream starts with the events of an earlier round.
  const daemon = await startDaemon(UPDATES);
  for (let round = 0; round < ROUNDS; round++) {
    one.push(await daemon.stream(1));
    ten.push(await daemon.stream(10));
  }
  await daemon.close();
  // They run in this process, too.
  report('HTTP, 10 clients', ten, one, 8);
}

/** An editor gets the same updates over `/acp`, with the answer of its prompt behind them. */
async function compareEditors(): Promise<void> {
  // The base is one plain stream of the same daemon, taken in the same round.
  const streamed: number[] = [];
  const overAcp: number[] = [];
  const daemon = await startDaemon(UPDATES);
  for (let round = 0; round < ROUNDS; round++) {
    streamed.push(await daemon.stream(1));
    overAcp.push(await promptAsEditor(daemon.url));
  }
  await daemon.close();
  report('ACP, 1 editor', overAcp, streamed, 1.3);
}

async function promptAsEditor(url: string): Promise<number> {
  const socket = new WebSocket(`${url.replace('http', 'ws')}/acp`);
  await once(socket, 'open');
  const answers = new Map<number, (result: { sessionId: string }) => void>();
  socket.on('message', data => {
    const text = String(data);
    // Only answers are parsed, as for the streams.
    if (text.startsWith('{"jsonrpc":"2.0","id"')) {
      // Updates carry no id at this place, so they are passed over without parsing. The test
      // depends on the order of the fields in the text.
      const { id, result } = JSON.parse(text);
      answers.get(id)?.(result);
    }
  });
  const ask = (id: number, method: string, params: object) =>
    new Promise<{ sessionId: string }>(resolve => {
      // Registered before the request goes out, so the answer always finds its promise.
      answers.set(id, resolve);
      socket.send(JSON.stringify({ jsonrpc: '2.0', id, method, params }));
    });
  await ask(1, 'initialize', { protocolVersion: 1 });
  const { sessionId } = await ask(2, 'session/new', {});
  // Connecting, the handshake and the new session are done by now, so the time holds the prompt
  // alone.
  const startedAt = performance.now();
  await ask(3, 'session/prompt', { sessionId, prompt: [{ type: 'text', text: 'Go' }] });
  const duration = performance.now() - startedAt;
  socket.close();
  return duration;
}

/** From a key to its letter, in the page's terminal and in a plain one, while another terminal writes without end. */
async function compareTerminals(): Promise<void> {
  // Raw mode without echo hands each key to cat at once, and cat writes it back. A letter seen
  // again has thus gone through the program, not just the terminal driver.
  const echo = 'stty raw -echo; exec cat';
  // This process is the daemon, and there are terminals only where the user trusts the project.
  process.env['TARN_HOME'] = home.tarnHome;
  home.trustProject();
  const daemon = await startDaemon();
  const client = new DaemonClient({ baseUrl: daemon.url, WebSocket: WebSocket as never });
  // Each call makes a terminal of its own in the daemon and connects to it. Output goes to the
  // given function.
  const open = async (onOutput: (text: string) => void) => {
    const { terminalId } = await client.createWorkspaceTerminal({ cols: 80, rows: 24 });
    return client.openTerminal(String(terminalId), { onOutput });
  };
  // Its output is thrown away here, but the daemon still has to carry it while the keys of the
  // other terminal are measured.
  const flood = await open(() => {});
  flood.write('yes\r');
  const web = await measureKeys(async onOutput => {
    const terminal = await open(onOutput);
    terminal.write(`${echo}\r`);
    return text => terminal.write(text);
  });
  // The daemon is closed before the plain terminal is measured, so that one has no share of its
  // load.
  flood.release();
  await daemon.close();

  const terminals = await loadTerminalModule();
  // Without the terminal module there is nothing to compare with, and no line is printed.
  if (!terminals) return;
  const plain = await measureKeys(async onOutput => {
    const terminal = terminals.spawn('/bin/sh', ['-c', echo], { cwd: home.project, env: home.env });
    terminal.onData(onOutput);
    return text => terminal.write(text);
  });
  // A difference, not a ratio: 4.5 ms through the page's way and 1.5 ms in the plain terminal
  // print as 3.0 ms more.
  const more = (web - plain).toFixed(1);
  console.log(`terminal, a key  ${more.padStart(5)} ms more     (goal: 5 ms)`);
}

async function measureKeys(
  start: (onOutput: (text: string) => void) => Promise<(text: string) => void>,
): Promise<number> {
  // Changed for each key. The terminal gets a function that looks this variable up at each output,
  // since handing over its first value would leave later keys unheard.
  let take = (_text: string) => {};
  const press = await start(text => take(text));
  // The shell has to get ready before.
  await setTimeout(1_500);
  const durations: number[] = [];
  for (let key = 0; key < 50; key++) {
    const startedAt = performance.now();
    // The listener is in place before the key is pressed. Output without the letter, such as a
    // prompt of the shell, doesn't end the wait.
    const echoed = new Promise<void>(resolve => {
      take = text => text.includes('k') && resolve();
    });
    // The next key waits for the letter of this one, so one echo can't be taken for another.
    press('k');
    await echoed;
    durations.push(performance.now() - startedAt);
  }
  press('\u0004');
  return median(durations);
}

/** One client opens a stream and never reads it. What is said to the others would take memory, too. */
async function measureStuckClient(): Promise<void> {
  const without = await measureMemory(false);
  // The flood takes memory even when nobody is stuck. A peak of 70 MB with the stuck client and 40
  // MB without it is reported as 30 MB.
  const grown = Math.round(((await measureMemory(true)) - without) / 1_048_576);
  console.log(`stuck client     ${String(grown).padStart(5)} MB         (goal: 50 MB)`);
}

async function measureMemory(isStuck: boolean): Promise<number> {
  const daemon = await startDaemon(FLOOD);
  const sessionId = await daemon.open();
  const { port, host } = new URL(daemon.url);
  // Connected in both runs, so the two differ in nothing but the request.
  const stuck = connect(Number(port), '127.0.0.1');
  await once(stuck, 'connect');
  // Written by hand on a bare socket, which leaves the reading to this code. The empty line ends
  // the request.
  if (isStuck) stuck.write(`GET /session/${sessionId}/events HTTP/1.1\r\nHost: ${host}\r\n\r\n`);
  // Nothing is read from here on. Once the buffers of the connection are full, the rest has to
  // wait on the side of the daemon, or be dropped there.
  stuck.pause();
  // There is a gc function only if Node was started with it exposed. Otherwise this does nothing.
  globalThis.gc?.();
  const before = process.memoryUsage.rss();
  // The peak counts, since memory may be given back before the turn ends. It is the resident size,
  // so buffers outside the JavaScript heap are in it.
  let most = before;
  const timer = setInterval(() => {
    most = Math.max(most, process.memoryUsage.rss());
  }, 20);
  // A second client that does read, so the turn runs to its end beside the stuck one.
  await daemon.follow(sessionId);
  clearInterval(timer);
  stuck.destroy();
  await daemon.close();
  return most - before;
}

/** Until the first word of a second prompt arrives. */
async function compareFirstWords(): Promise<void> {
  const model = await startModelServer();
  home.trustProject();
  const env = { ...home.env, ...model.env };
  const agent = await AcpTestClient.start({ home, env: model.env, isDaemon: true });
  const { sessionId: straight } = await agent.newSession(home.project);
  // Without a behaviour the daemon starts the real agent, which asks the same model server as the
  // agent beside it.
  const daemon = await startDaemon(undefined, env);
  const shared = await daemon.open();
  const own: number[] = [];
  const overHttp: number[] = [];
  // Ten rounds, from 0 to 9. The first is skipped below, which leaves nine values.
  for (let round = 0; round <= ROUNDS; round++) {
    // A new word in each round, so text of an earlier turn can't end the wait.
    const word = `word${round}`;
    // One step for the agent alone and one for the daemon.
    model.addSteps({ text: word }, { text: word });
    const startedAt = performance.now();
    const turn = agent.prompt(straight, 'Hi');
    await agent.waitFor(() => agent.text().includes(word));
    const directly = performance.now() - startedAt;
    // The direct turn has to be over before the daemon gets its prompt. Otherwise the two would
    // share the machine, and could take each other's step.
    await turn;
    const throughDaemon = await daemon.follow(shared, word);
    // The first prompt of a session makes more than its answer.
    if (round === 0) continue;
    own.push(directly);
    overHttp.push(throughDaemon);
  }
  report('first word', overHttp, own, 1.2);
  await agent.close();
  await daemon.close();
  await model.close();
}

/** A daemon that runs for weeks opens thousands of sessions. Each is closed again, and must leave nothing. */
async function measureSessions(): Promise<void> {
  const daemon = await startDaemon({});
  // Opens, prompts and deletes one session after the other, then gives the heap that is still in
  // use. The daemon is in this process, so its leftovers count; those of its agent don't.
  const use = async (count: number) => {
    for (let index = 0; index < count; index++) {
      const sessionId = await daemon.open();
      await daemon.follow(sessionId);
      await fetch(`${daemon.url}/session/${sessionId}`, { method: 'DELETE' });
    }
    globalThis.gc?.();
    return process.memoryUsage().heapUsed;
  };
  // The first 100 also fill what is kept once for the whole daemon, so that isn't taken for a
  // leak. With the next 900, a heap that goes from 50 to 60 MB gives 1.20.
  const first = await use(100);
  const last = await use(900);
  await daemon.close();
  const ratio = (last / first).toFixed(2);
  console.log(`1,000 sessions   ${toMb(last)} MB  x ${ratio}  (goal: 1.2)`);
}

function toMb(bytes: number): string {
  return String(Math.round(bytes / 1_048_576)).padStart(5);
}

/** With 20 projects, beside an answer that says nothing. */
async function compareStatus(): Promise<void> {
  // An empty behaviour is still an object, so it selects the fake agent. Leaving it out would
  // select the real one.
  const daemon = await startDaemon({});
  for (let index = 0; index < 20; index++) {
    const cwd = join(home.home, `project-${index}`);
    home.write(join(cwd, 'file'), '');
    await daemon.post('/workspaces', { cwd });
  }
  const measure = async (path: string) => {
    const durations: number[] = [];
    for (let round = 0; round < 50; round++) {
      const startedAt = performance.now();
      // The body is read to its end, so writing the whole answer counts.
      await (await fetch(daemon.url + path)).text();
      durations.push(performance.now() - startedAt);
    }
    return median(durations);
  };
  for (const [path, goal] of [
    ['/daemon/status', 20],
    ['/workspace/settings', 5],
  ] as const) {
    // What is left after the subtraction is the work for the path itself, without the cost of any
    // request.
    const more = (await measure(path)) - (await measure('/health'));
    console.log(`${path.padEnd(16)} ${more.toFixed(1).padStart(5)} ms more  (goal: ${goal})`);
  }
  await daemon.close();
}

/** A long log and the state of git must not make a page wait. */
async function compareFiles(): Promise<void> {
  const line = `${'a line of a log '.repeat(6)}\n`;
  // A line has 6 x 16 characters and a line break, 97 bytes, so the file has 291 MB. Reading it
  // whole for 200 lines would show at once.
  home.write('long.log', line.repeat(3_000_000));
  const daemon = await startDaemon();
  const get = async (path: string) => (await fetch(daemon.url + path)).text();
  const rows: ReadonlyArray<readonly [name: string, path: string, goal: string]> = [
    ['log, 200 lines', '/file?path=long.log&limit=200', '5 ms more than /health'],
    ['git state', '/workspace/git', '3 ms more than /health'],
  ];
  // Measured once, and taken off both rows.
  const health = await measureOften(() => get('/health'));
  for (const [name, path, goal] of rows) {
    const own = (await measureOften(() => get(path))) - health;
    console.log(`${name.padEnd(16)} ${own.toFixed(1).padStart(5)} ms more     (goal: ${goal})`);
  }
  await daemon.close();
}

async function measureOften(work: () => Promise<unknown>): Promise<number> {
  const durations: number[] = [];
  for (let round = 0; round < 50; round++) {
    const startedAt = performance.now();
    await work();
    durations.push(performance.now() - startedAt);
  }
  return median(durations);
}

/** Within this process, so that its memory can be looked at. */
async function startDaemon(behaviour?: FakeAgentBehaviour, env: NodeJS.ProcessEnv = home.env) {
  // The fake agent needs an argument, but the daemon is given just the path of a script. A small
  // script in the home therefore adds the argument and then loads the agent.
  const { entryScript, args } = createFakeAgent(behaviour);
  const fake = join(home.home, 'agent.mjs');
  // The import has to be a dynamic one: a static import would run before the push, and the agent
  // would not see its argument. JSON.stringify makes both values valid literals.
  const source = `process.argv.push(${JSON.stringify(args[0])});\nawait import(${JSON.stringify(entryScript)});`;
  home.write(fake, source);
  const options = parseServeOptions(['--port', '0', '--workspace', home.project], {});
  const handle = await runTarnServe(options, {
    log,
    env,
    entryScript: behaviour ? fake : tarnProgram,
  });
  const { url } = handle;
  const post = async (path: string, body: object) => {
    const headers = { 'Content-Type': 'application/json' };
    const answer = await fetch(url + path, { method: 'POST', headers, body: JSON.stringify(body) });
    // A refused request is fast, so it has to throw instead of counting as a good time.
    if (!answer.ok) throw new Error(await answer.text());
    return answer.json();
  };
  const open = async (): Promise<string> => (await post('/session', {})).sessionId;
  // Ends when the stream is open, not when the text has come. The promise is wrapped in an object
  // because an async function that returned it bare would wait for it, too.
  const read = async (sessionId: string, until: string) => {
    const path = `/session/${sessionId}/events?maxQueued=4096`;
    const { body } = await fetch(url + path);
    const done = (async () => {
      let tail = '';
      for await (const chunk of body ?? []) {
        // Latin-1 makes one character of each byte, so a letter cut in two between chunks does no
        // harm. The text looked for is plain ASCII.
        const text = tail + Buffer.from(chunk).toString('latin1');
        if (text.includes(until)) return;
        // The text may be split between chunks. For word3, a chunk that ends in wo leaves its last
        // five characters, and the next one, rd3, completes it.
        tail = text.slice(-until.length);
      }
      // Without this, a broken stream would count as one that has seen the text.
      throw new Error('The stream has ended too early.');
    })();
    return { done };
  };
  /** Sends a prompt and gives how long it took until all clients had seen the text. */
  const prompt = async (sessionId: string, clients: number, until: string) => {
    // All streams are open before the clock starts and the prompt is sent, so opening them costs
    // nothing here and no client misses the beginning.
    const readers = await Promise.all(
      Array.from({ length: clients }, () => read(sessionId, until)),
    );
    const startedAt = performance.now();
    await post(`/session/${sessionId}/prompt`, { prompt: [{ type: 'text', text: 'Hi' }] });
    await Promise.all(readers.map(({ done }) => done));
    return performance.now() - startedAt;
  };
  return {
    url,
    post,
    open,
    // A new session for each call. The function below keeps to the session it is given.
    stream: async (clients: number) => prompt(await open(), clients, 'event: turn_complete'),
    follow: (sessionId: string, until = 'event: turn_complete') => prompt(sessionId, 1, until),
    close: handle.close,
  };
}

function report(name: string, own: number[], other: number[], goal: number): void {
  // Medians on both sides, so one slow round moves neither.
  const ratio = (median(own) / median(other)).toFixed(2);
  console.log(
    `${name.padEnd(16)} ${median(own).toFixed(0).padStart(5)} ms  x ${ratio}  (goal: ${goal})`,
  );
}

function median(values: number[]): number {
  // Sorts a copy and leaves the caller's order alone. An even count gives the upper of the two
  // middle values: index 25 of 50.
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0;
}
