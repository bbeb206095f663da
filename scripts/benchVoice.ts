// What speech costs: its memory, and the time that it spends in the daemon. Started by bench.mjs.
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { WebSocketServer } from 'ws';
import { createAcpSessionBridge } from '../packages/acp-bridge/src/bridge/acpSessionBridge.ts';
import { startAgentChild } from '../packages/acp-bridge/src/process/agentChild.ts';
import { LiveHostCoordinator } from '../packages/cli/src/serve/live/host/liveHostCoordinator.ts';
import { openVoiceStream } from '../packages/cli/src/voice/streams/taskStream.ts';
import { createFakeAgent } from '../packages/testkit/src/acp/fakeAcpAgent.ts';
import { createTestHome } from '../packages/testkit/src/homes/createTestHome.ts';
import { LiveHost } from '../packages/testkit/src/live/liveHost.ts';

/**
 * Bytes of audio in one chunk, so a second of speech is 32,000 bytes and ten minutes are 19.2 MB.
 * Keeping all of it would overshoot the goal of 10 MB.
 */
const TENTH_OF_SECOND = 3_200;

// One after the other, so that the call's agent and clients do not yet exist while memory is
// measured.
await measureDictation();
await measureCall();
// Ends the process at once instead of waiting for sockets or servers that are still open.
process.exit();

/** Ten minutes of speech, which go to a service that is quick enough. */
async function measureDictation(): Promise<void> {
  const service = await listen();
  service.on('connection', socket =>
    socket.on('message', (data, isBinary) => {
      // Audio arrives as binary messages and is dropped. The service runs in this same process, so
      // whatever it kept would count as growth of the session.
      if (isBinary) return;
      const { action } = JSON.parse(String(data)).header;
      const event = action === 'run-task' ? 'task-started' : 'task-finished';
      socket.send(JSON.stringify({ header: { event }, payload: {} }));
    }),
  );
  const session = await openVoiceStream(
    { transport: 'lumeri-task-realtime', baseUrl: addressOf(service), model: 'ear' },
    {},
    { abortSignal: new AbortController().signal },
  );
  // Pushes ten chunks for each second of speech, far faster than anyone speaks. The short wait in
  // every tenth step lets the event loop send what was pushed; without it, chunks would pile up
  // unsent.
  const speak = async (seconds: number) => {
    for (let index = 0; index < seconds * 10; index++) {
      session.pushAudio(Buffer.alloc(TENTH_OF_SECOND));
      if (index % 10 === 0) await wait(1);
    }
    return measureMemory();
  };
  // Ten seconds come first, so that what a session sets up once is part of the baseline and not of
  // the growth.
  const first = await speak(10);
  const grown = (await speak(600)) - first;
  // Finished only after the second measurement, so the growth is that of a session still open.
  await session.finish();
  service.close();
  // Memory can also shrink between the two measurements, which is reported as 0.
  const more = Math.max(0, grown) / 1e6;
  console.log(`10 min of speech ${more.toFixed(1).padStart(5)} MB more  (goal: 10)`);
}

async function measureMemory(): Promise<number> {
  // The flag has to be set before the new context is made, because `gc` becomes a global only in
  // contexts created afterwards.
  setFlagsFromString('--expose-gc');
  const collect = runInNewContext('gc') as () => void;
  // What is outside of the heap is given back a moment later.
  for (let round = 0; round < 4; round++) {
    collect();
    await wait(100);
  }
  // Buffers keep their bytes outside the V8 heap, so `heapUsed` alone would miss audio that is
  // held.
  const { heapUsed, external } = process.memoryUsage();
  return heapUsed + external;
}

/** From the microphone to the call and back to the speaker, while ten clients follow an answer. */
async function measureCall(): Promise<void> {
  const home = createTestHome();
  const bridge = createAcpSessionBridge({
    boundWorkspace: home.project,
    startAgent: client =>
      startAgentChild({
        ...createFakeAgent({ onPrompt: { updates: { count: 1_000_000 } } }),
        cwd: home.project,
        env: home.env,
        ...client,
      }),
    log() {},
  });
  const { sessionId } = await bridge.spawnOrAttach({ workspaceCwd: home.project });
  // Not awaited: each loop runs until its subscription ends, and its empty body just takes the
  // events.
  for (let client = 0; client < 10; client++) void follow();
  async function follow(): Promise<void> {
    for await (const _ of bridge.subscribeEvents(sessionId, { maxQueued: 1_000_000 }));
  }

  const server = await listen();
  // The handler sends each incoming frame straight back, so the time measured is that of the way
  // and not of any model. It refers to the constant being declared, which is why the type is
  // written out.
  const coordinator: LiveHostCoordinator = new LiveHostCoordinator({
    daemonInstanceNonce: 'bench',
    handlers: { onInputAudio: ({ epoch, pcm16 }) => coordinator.sendOutputAudio(epoch, pcm16) },
  });
  coordinator.setVuzovudReadiness({ state: 'ready', message: '' });
  server.on('connection', socket => coordinator.attachHost(socket, 'bench'));
  const host = LiveHost.connect(addressOf(server), {});
  await host.until(({ status }) => status?.available);
  host.act('new');
  await host.untilState('starting');
  // Not awaited, since the answer is meant to stream while the frames below are timed. The `catch`
  // keeps a prompt that is cut off by `killAllSync` from ending the process as an unhandled
  // rejection.
  bridge.sendPrompt(sessionId, { prompt: [] }).catch(() => {});
  const durations: number[] = [];
  for (let frame = 0; frame < 100; frame++) {
    const startedAt = performance.now();
    // Emptied before each frame, so that the wait below can only be met by audio that arrives
    // after this point.
    host.audio = Buffer.alloc(0);
    host.speak(0.02);
    await host.until(({ audio }) => audio.length > 0);
    durations.push(performance.now() - startedAt);
    // The pause lies outside the measured time.
    await wait(5);
  }
  bridge.killAllSync();
  coordinator.dispose();
  home.remove();
  // With 100 durations, index 50 is the upper of the two middle values.
  const median = durations.sort((one, other) => one - other)[50] ?? 0;
  console.log(`call, and back   ${median.toFixed(1).padStart(5)} ms  (goal: 10)`);
}

async function listen(): Promise<WebSocketServer> {
  // Port 0 lets the system pick a free one, which is known only once the server listens. Hence the
  // wait before `addressOf` may be called.
  const server = new WebSocketServer({ port: 0, host: '127.0.0.1' });
  await once(server, 'listening');
  return server;
}

function addressOf(server: WebSocketServer): string {
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}
