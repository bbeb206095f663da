import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { HELLO, type HostManners, LiveHost } from '@tarn-code/testkit/live/liveHost';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { WebSocketServer } from 'ws';
import type { CallHandlers } from './callLifecycle.ts';
import { LiveHostCoordinator } from './liveHostCoordinator.ts';

let server: WebSocketServer;
let coordinator: LiveHostCoordinator;
let handlers: CallHandlers;
const hosts: LiveHost[] = [];

beforeEach(async () => {
  server = new WebSocketServer({ port: 0, host: '127.0.0.1' });
  await once(server, 'listening');
  handlers = {};
  coordinator = new LiveHostCoordinator({
    daemonInstanceNonce: 'right',
    handlers,
    times: { helloTimeoutMs: 200, heartbeatIntervalMs: 20, heartbeatTimeoutMs: 100 },
  });
  coordinator.setVuzovudReadiness({ state: 'ready', message: '' });
  server.on('connection', (socket, { headers }) =>
    coordinator.attachHost(socket, String(headers['x-tarn-daemon-nonce'])),
  );
});

afterEach(async () => {
  coordinator.dispose();
  for (const host of hosts.splice(0)) await host.close();
  server.close();
});

function connect(manners: HostManners = {}, nonce = 'right'): LiveHost {
  const { port } = server.address() as AddressInfo;
  const headers = { 'x-tarn-daemon-nonce': nonce };
  const host = LiveHost.connect(`http://127.0.0.1:${port}`, headers, manners);
  hosts.push(host);
  return host;
}

async function connectReady(manners?: HostManners): Promise<LiveHost> {
  const host = connect(manners);
  await host.until(({ status }) => status?.available);
  return host;
}

const say = (text: string) => (host: LiveHost) => host.socket.send(text);
const sound = (bytes: number) => (host: LiveHost) => host.socket.send(Buffer.alloc(bytes));

test.each<[string, HostManners, ((host: LiveHost) => void) | undefined, number, string]>([
  ['says nothing', { isSilent: true }, undefined, 4000, 'Host hello timeout.'],
  ['is another program', { hello: { bundleId: 'x' } }, undefined, 4006, 'Incompatible Live Host.'],
  ['answers no ping', { isDeaf: true }, undefined, 4008, 'Live Host heartbeat timed out.'],
  ['is none', { hello: { permissions: {} } }, undefined, 1002, 'Invalid Live Host message.'],
  ['sends rubbish', {}, say('{"type":"x"}'), 1002, 'Invalid Live Host message.'],
  ['sends too much', {}, say('x'.repeat(600_000)), 1009, 'Host message is too large.'],
  ['sends an epoch without sound', {}, sound(8), 1009, 'Invalid Live audio frame.'],
  ['sends half a sample', {}, sound(9), 1009, 'Invalid Live audio frame.'],
  ['speaks first', { isSilent: true }, sound(10), 1002, 'host.hello must precede audio.'],
  [
    'acts first',
    { isSilent: true },
    say('{"type":"host.action","action":"stop"}'),
    1002,
    'host.hello must be the first message.',
  ],
])('a host that %s is sent away', async (_name, manners, act, code, reason) => {
  const host = connect(manners);
  if (act) {
    await once(host.socket, 'open');
    act(host);
  }
  await host.until(({ end }) => end);
  expect(host.end).toEqual({ code, reason });
  expect(coordinator.getStatus().available).toBe(false);
});

test('one host at a time, and only one that knows the daemon', async () => {
  const first = await connectReady();
  const [second, stranger] = [connect(), connect({}, 'wrong')];
  await Promise.all([second.until(({ end }) => end), stranger.until(({ end }) => end)]);
  expect([second.end?.code, stranger.end?.code]).toEqual([4009, 4003]);
  await first.close();
  await connectReady();
});

test('sound counts only for the call that it was made for, and is off with the stop', async () => {
  const heard: number[] = [];
  let finish = () => {};
  handlers.onInputAudio = ({ epoch }) => heard.push(epoch) > 0;
  handlers.onStop = () => new Promise(resolve => void (finish = () => resolve(undefined)));
  const host = await connectReady();
  host.speak();
  host.act('toggle');
  await host.untilState('starting');
  const { epoch } = host;
  host.speak(0.1, epoch - 1);
  host.speak();
  await expect.poll(() => heard).toEqual([epoch]);
  host.act('stop');
  await host.untilState('stopping');
  host.speak();
  host.act('mute', { inputMuted: true });
  await host.until(({ status }) => status.inputMuted);
  expect(heard).toEqual([epoch]);
  expect(host.frames.filter(({ type }) => type === 'host.clear_output')).toHaveLength(1);
  finish();
  await host.untilState('idle');
  host.act('stop', { epoch });
  await host.until(({ frames }) => frames.some(({ code }) => code === 'stale_epoch'));
});

test('"new" ends the call and begins another one, unless "stop" comes in between', async () => {
  const started: string[] = [];
  const finish: Array<(outcome?: { error: string }) => void> = [];
  handlers.onStart = ({ mode }) => void started.push(mode);
  handlers.onStop = () => new Promise(resolve => finish.push(resolve));
  const host = await connectReady();
  host.act('toggle');
  await host.untilState('starting');
  host.act('new');
  await host.untilState('stopping');
  finish.shift()?.();
  await host.untilState('starting');
  expect(started).toEqual(['resume', 'new']);

  host.act('new');
  await host.untilState('stopping');
  host.act('stop');
  host.act('mute', { outputMuted: true });
  await host.until(({ status }) => status.outputMuted);
  finish.shift()?.();
  await host.untilState('idle');
  expect(started).toHaveLength(2);
});

test('a stop during a slow start: there is no call afterwards', async () => {
  const started: string[] = [];
  let goOn = () => {};
  handlers.beforeStart = () => new Promise(resolve => void (goOn = resolve));
  handlers.onStart = ({ mode }) => void started.push(mode);
  await connectReady();
  const start = coordinator.requestStart('resume');
  coordinator.stop();
  goOn();
  expect((await start).state).toBe('idle');
  expect(started).toEqual([]);
});

test('the screen is shown to the agent of the call alone, and while the call lasts', async () => {
  const host = await connectReady();
  host.act('toggle');
  await host.untilState('starting');
  coordinator.setCoordinator(host.epoch, { sessionId: 'agent' });
  await expect(coordinator.captureScreenContext('other')).rejects.toThrow('only to the active');
  const first = coordinator.captureScreenContext('agent');
  await host.until(({ frames }) => frames.at(-1)?.type === 'host.capture_screen_context');
  const { requestId } = host.frames.at(-1);
  const screen = { appName: 'Mail', accessibilityText: 'Hello', screenshotPath: '/x.png' };
  const type = 'host.screen_context_result';
  host.send({ type, requestId, success: true, ...screen });
  expect(await first).toEqual(screen);
  const second = coordinator.captureScreenContext('agent');
  coordinator.stop();
  await expect(second).rejects.toThrow('The Live call ended before Vuzovud completed.');
});

test('without the microphone there is no call any more', async () => {
  const host = await connectReady();
  host.act('toggle');
  await host.untilState('starting');
  host.send(HELLO);
  host.send({ ...HELLO, permissions: { ...HELLO.permissions, microphone: 'denied' } });
  await host.untilState('idle');
  expect(host.status.message).toBe('Microphone permission is required.');
  expect(host.frames.filter(({ type }) => type === 'host.welcome')).toHaveLength(3);
});

test('a shortcut counts when the host has registered it', async () => {
  await expect(coordinator.setShortcut('Alt+Z')).rejects.toThrow('must be connected');
  const host = await connectReady();
  const change = coordinator.setShortcut(' Alt+X ');
  await expect(coordinator.setShortcut('Alt+Y')).rejects.toThrow('already in progress');
  await host.until(({ frames }) => frames.some(({ shortcut }) => shortcut === 'Alt+X'));
  const { requestId } = host.frames.find(({ shortcut }) => shortcut === 'Alt+X');
  host.send({ type: 'host.shortcut_result', requestId, shortcut: 'Alt+X', success: true });
  expect((await change).shortcut).toBe('Alt+X');
});

test('a host that stops reading ends the call with a reason, and takes no memory', async () => {
  const host = await connectReady();
  host.act('toggle');
  await host.untilState('starting');
  const { epoch } = host;
  host.socket.pause();
  const second = Buffer.alloc(48_000);
  let sent = 0;
  while (coordinator.sendOutputAudio(epoch, second) && sent < 1_000) {
    sent++;
    await new Promise(resolve => setImmediate(resolve));
  }
  expect(sent).toBeLessThan(1_000);
  await expect.poll(() => coordinator.getStatus().message).toBe('Tarn Live Host disconnected.');
  expect(coordinator.getStatus().state).toBe('idle');
});
