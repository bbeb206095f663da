// How much longer a prompt takes on its way through a chat than from an editor, and what a busy group costs.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { ChannelMemoryStore } from '../packages/channels/base/src/memory/memoryStore.ts';
import { getWorkspaceChannelsFolder } from '../packages/channels/base/src/state/channelPaths.ts';
import { CursorKeeper } from '../packages/channels/github/src/cursor.ts';
import { InboundTasks } from '../packages/channels/github/src/inboundTasks.ts';
import { AcpTestClient } from '../packages/testkit/src/acp/acpClient.ts';
import { createTestHome } from '../packages/testkit/src/homes/createTestHome.ts';
import { startModelServer } from '../packages/testkit/src/modelServer/startModelServer.ts';
import { startPlatforms } from '../packages/testkit/src/platforms/startPlatforms.ts';
import { tarnProgram } from '../packages/testkit/src/projectFolder.ts';

const ROUNDS = 15;

/**
 * Both servers have to run before the home is filled, because their variables go into home.env,
 * which the programs started below receive.
 */
const server = await startModelServer();
const platforms = await startPlatforms();
const { telegram } = platforms;
const home = createTestHome();
home.trustProject();
Object.assign(home.env, server.env, platforms.env);
const chat = {
  type: 'telegram',
  botToken: telegram.token,
  senderPolicy: 'open',
  groupPolicy: 'open',
  groupHistoryLimit: 50,
};
home.write(`${home.tarnHome}/settings.json`, { channels: { chat } });
/**
 * Standard output is a pipe because the first output of the service is awaited below. Errors go
 * straight to the console of the bench.
 */
const start = (...args: string[]) =>
  spawn(process.execPath, [tarnProgram, ...args], {
    cwd: home.project,
    env: home.env,
    stdio: ['ignore', 'pipe', 'inherit'],
  });
/**
 * Replaced further down by a daemon. The chat functions talk to the platform and not to this
 * process, so they work with either.
 */
let service = start('channel', 'start');
const editor = await AcpTestClient.start({ home });
try {
  // The first output is taken as the sign that the service is up. It isn't lost if it came while
  // the editor started, since a stream holds its data until somebody listens.
  await once(service.stdout, 'data');
  const { sessionId } = await editor.newSession(home.project);
  const fromEditor = () => editor.prompt(sessionId, 'Hello');
  // Ends when one message more has been sent than at the time of asking, so a round must be over
  // before the next one begins.
  const fromChat = () => {
    telegram.say({ text: 'Hello' });
    return telegram.waitForSent(telegram.sent.length + 1);
  };
  const compare = async () => {
    const [own, plain] = [[], []] as [number[], number[]];
    // The first ones begin the sessions, and both programs are slow until they have done it some times.
    for (let round = 0; round < 2 * ROUNDS; round++) {
      plain.push(await measure(fromEditor));
      own.push(await measure(fromChat));
    }
    // Of the 30 rounds the first 15 are dropped, and the median is that of the last 15.
    const ms = median(own.slice(ROUNDS));
    return { ms, ratio: ms / median(plain.slice(ROUNDS)) };
  };
  const own = await compare();
  report('chat message', own.ms, own.ratio, '1.3 times that of an editor');

  // The memories are written by this process and not by the service, so it has to take on the home
  // of the test before it asks for the folder.
  process.env['HOME'] = home.home;
  const target = { channelName: 'chat', chatId: '1', senderId: '1' };
  const memory = new ChannelMemoryStore(getWorkspaceChannelsFolder(home.project), target);
  for (let entry = 0; entry < 200; entry++) await memory.add(`Hello, this is fact ${entry}`, '1');
  const remembering: number[] = [];
  for (let round = 0; round < ROUNDS; round++) remembering.push(await measure(fromChat));
  // Compared with the chat before it had memories, not with the editor: 110 ms after 100 ms gives
  // 1.10.
  const ratio = median(remembering) / own.ms;
  report('200 memories', median(remembering), ratio, '1.1 times as long');

  // Each call of talk sends one message that is meant for the agent, so two calls may add two
  // requests. Any more would mean that overheard talk reached the model.
  const count = server.requests.length;
  const talk = async (messages: number) => {
    for (let each = 0; each < messages; each++) telegram.say({ chat: -5, text: `Talk ${each}` });
    // This message goes out after all the talk, and its answer is awaited, so the memory is read
    // when the service has already dealt with something later.
    await measure(fromChat);
    return readMemory(service.pid);
  };
  // The first 2,000 messages go far beyond the history limit of 50, so that filling it isn't
  // counted as growth.
  const before = await talk(2_000);
  const grown = (await talk(10_000)) - before;
  console.log(`10,000 overheard ${String(grown).padStart(5)} MB         (goal: 30 MB)`);
  if (server.requests.length !== count + 2) throw new Error('The agent was asked by nobody.');

  service.kill();
  // The old service has to be gone before the new one starts, or both would serve the same chat.
  await once(service, 'exit');
  service = start('serve', '--port', '0', '--channel', 'all');
  const served = await compare();
  // A ratio of ratios: 1.5 by the daemon and 1.2 without it give 1.25. Each is relative to an
  // editor measured in the same rounds, which evens out a change in the machine's speed.
  const detour = served.ratio / own.ratio;
  report('through a daemon', served.ms, detour, '1.3 times that of `tarn channel start`');
  const admission = admitRequests(home.home);
  console.log(`GitHub request   ${admission.toFixed(1).padStart(5)} ms         (goal: 5 ms)`);
} finally {
  // Stops whichever service was started last. The servers close after the programs that use them.
  service.kill();
  await once(service, 'exit');
  await editor.close();
  await platforms.close();
  await server.close();
  home.remove();
}

/** From the message to the request at the model, in milliseconds. Ends when the answer is there. */
async function measure(send: () => Promise<unknown>): Promise<number> {
  const count = server.requests.length;
  server.addSteps({ text: 'Hi.' });
  // Milliseconds since 1970 instead of since the start of this process, because the time of the
  // request is compared with it.
  const startedAt = performance.timeOrigin + performance.now();
  const answer = send();
  const { time } = await server.waitForRequest(count + 1);
  // The answer isn't part of the result, but without waiting for it the next round would overlap
  // this one.
  await answer;
  return time - startedAt;
}

/** To have a request on the disk, beside 10,000 that were handled earlier, in milliseconds. */
function admitRequests(folder: string): number {
  const cursor = new CursorKeeper(join(folder, 'cursor.json'), Date.now());
  // 5,000 comments and as many bodies make up the 10,000. Their numbers are far from the message
  // ids 0 to 14 used below, so none of those counts as handled.
  const handled = Array.from({ length: 5_000 }, (_, index) => `${3_000_000_000 + index}`);
  const bodies = handled.map(id => `acme/app|issue:${id}`);
  cursor.apply({ dispatchedComments: handled, dispatchedBodies: bodies });
  const tasks = new InboundTasks(join(folder, 'tasks.json'), console.error);
  const place = { channelName: 'c', chatId: 'acme/app', threadId: 'issue:1', senderId: 'ann' };
  const message = { text: 'Hello', isGroup: true, isMentioned: true, isReplyToBot: false };
  const times = Array.from({ length: ROUNDS }, (_, round) => {
    // The time covers both steps, claiming the task and noting the comment as dispatched.
    const startedAt = performance.now();
    tasks.claimInboundTask({ ...place, ...message, messageId: `${round}` }, 1, {});
    cursor.apply({ dispatchedComments: [`${round}`] });
    return performance.now() - startedAt;
  });
  return median(times);
}

function readMemory(pid: number | undefined): number {
  // Needs Linux, as other systems have no such file. The value is in kB: 204,800 becomes 200 MB.
  const status = readFileSync(`/proc/${pid}/status`, 'utf8');
  return Math.round(Number(/VmRSS:\s+(\d+)/.exec(status)?.[1]) / 1024);
}

function report(name: string, ms: number, ratio: number, goal: string): void {
  const shown = `${name.padEnd(16)} ${ms.toFixed(0).padStart(5)} ms  x ${ratio.toFixed(2)}`;
  console.log(`${shown}  (goal: ${goal})`);
}

function median(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0;
}
