/** Clients of `tarn serve` dictate: a whole recording, and speech as it is spoken. */
import { once } from 'node:events';
import { basename, dirname, join } from 'node:path';
import {
  type SpeechScript,
  startSpeechService,
} from '@tarn-code/testkit/speechService/startSpeechService';
import { expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { startDaemon, type TestDaemon } from './support/daemon.ts';
import { endAfterTest, home, useModelAndHome } from './support/scenario.ts';

useModelAndHome({ git: false });

/**
 * Starts a speech service and writes settings with two models that differ only in their id. The
 * tests call this before they start the daemon. The returned service stays adjustable: a test can
 * replace `script` between requests and read from `heard` what arrived.
 */
async function startVoice(voiceTransport: string, script: SpeechScript) {
  const service = await startSpeechService(script);
  endAfterTest(service.close);
  const ear = {
    id: 'ear',
    baseUrl: service.url,
    envKey: 'EAR_KEY',
    voiceTransport,
    allowInsecureBaseUrl: true,
  };
  home.write(join(home.tarnHome, 'settings.json'), {
    voiceModel: 'openai:ear',
    modelProviders: { openai: [ear, { ...ear, id: 'other' }] },
  });
  return service;
}

/** Says as much as the frames hold, and gives what came back. */
async function dictate(
  { url }: TestDaemon,
  frames: ReadonlyArray<Buffer | string>,
  workspace = '/workspace',
) {
  // Only the first "http" is replaced, so http becomes ws and https would become wss.
  const socket = new WebSocket(`${url.replace('http', 'ws')}${workspace}/voice/stream`);
  const messages: Array<Record<string, unknown>> = [];
  // The listener is there before the socket opens, so an early "ready" isn't missed.
  socket.on('message', data => messages.push(JSON.parse(String(data))));
  await once(socket, 'open');
  for (const frame of frames) socket.send(frame);
  // The promise is handed over inside an object and not awaited, so a caller can act while the
  // dictation is still open. Returned bare from an async function, it would hold up the caller
  // until the socket closed.
  const end = once(socket, 'close').then(([code, reason]) => ({ code, reason: String(reason) }));
  return { socket, messages, end };
}

const SPEECH = Buffer.alloc(16_000, 1);
const STOP = '{"type":"stop"}';

// Both transports must look the same to the client, apart from the `streaming` flag in the first
// message.
test.each(['tarn-asr-chat', 'lumeri-task-realtime'])('a client speaks: %s', async transport => {
  const service = await startVoice(transport, { sentences: ['first', 'second'] });
  const daemon = await startDaemon();
  const { messages, end } = await dictate(daemon, ['{"type":"start"}', SPEECH, SPEECH, STOP]);
  expect(await end).toEqual({ code: 1000, reason: 'done' });
  const streaming = transport !== 'tarn-asr-chat';
  expect(messages[0]).toEqual({ type: 'ready', streaming, model: 'ear' });
  expect(messages.at(-1)).toEqual({ type: 'final', text: 'first second' });
  // Both frames must arrive whole: 2 × 16,000 = 32,000 bytes.
  expect(service.heard[0]?.audio).toHaveLength(SPEECH.length * 2);

  service.script = { sentences: [], refuse: 401, refusal: 'secret of the service' };
  // Speech is sent without a start frame this time. The service's refusal must end in close code
  // 1011 and a general message: the exact comparison fails if the service's own words get through.
  const failed = await dictate(daemon, [SPEECH, STOP]);
  expect((await failed.end).code).toBe(1011);
  expect(failed.messages.at(-1)).toEqual({
    type: 'error',
    message: 'Transcription failed. Try again.',
  });
});

// No dictation here sends a stop, so each stays open until the daemon ends it for the reason under
// test.
test('a dictation has its project’s key, and ends with the project, its trust or the daemon', async () => {
  const service = await startVoice('lumeri-task-realtime', { sentences: ['never'] });
  const [removed = '', distrusted = ''] = ['removed', 'distrusted'].map(name =>
    join(dirname(home.project), name),
  );
  // Replaces the whole trust file. Without an argument all three folders are trusted; with one,
  // that folder drops out of the list.
  const trustAllBut = (folder?: string) => {
    const folders = [home.project, removed, distrusted].filter(each => each !== folder);
    const file = join(home.tarnHome, 'trusted-folders.json');
    home.write(file, Object.fromEntries(folders.map(each => [each, 'TRUST'])));
  };
  trustAllBut();
  const daemon = await startDaemon();
  // The key is the name of the folder, so the header seen by the service tells whose key was used:
  // "removed" gives "Bearer removed". The file is written before the project is registered.
  const add = async (cwd: string) => {
    home.write(join(cwd, '.env'), `EAR_KEY=${basename(cwd)}`);
    const { body } = await daemon.call('POST', '/workspaces', { cwd });
    return `/workspaces/${body.workspaceId}`;
  };
  // Waits until the service has heard one more dictation than before. This keeps `heard` in the
  // order of the calls, and makes sure that a dictation is under way before something ends it.
  const speak = async (workspace?: string) => {
    const { length } = service.heard;
    const dictation = await dictate(daemon, [SPEECH], workspace);
    await expect.poll(() => service.heard).toHaveLength(length + 1);
    return dictation;
  };
  const path = await add(removed);
  const ofRemoved = await speak(path);
  await daemon.call('DELETE', path, { force: true });
  expect(await ofRemoved.end).toEqual({ code: 1001, reason: 'Workspace removed' });
  const ofDistrusted = await speak(await add(distrusted));
  // Without a path, `dictate` falls back to the main workspace. This test writes no key for it, so
  // the service must see no authorization, least of all that of another project.
  const ofDaemon = await speak();
  expect(service.heard.map(({ authorization }) => authorization)).toEqual([
    'Bearer removed',
    'Bearer distrusted',
    undefined,
  ]);
  // The daemon is running and the dictation open, so the changed file itself must end it.
  trustAllBut(distrusted);
  expect(await ofDistrusted.end).toEqual({ code: 1001, reason: 'Workspace trust reconfigured' });
  daemon.child.kill();
  expect(await ofDaemon.end).toEqual({ code: 1001, reason: 'Server shutting down' });
});

test('a recording by request; places for two; the settings of dictation', async () => {
  const service = await startVoice('tarn-asr-chat', { sentences: ['the whole clip'] });
  const daemon = await startDaemon();
  const { body: status } = await daemon.call('GET', '/workspace/voice');
  // The empty object accepts whatever the second model holds, but the list must have exactly two
  // entries.
  expect(status).toMatchObject({ voiceModel: 'ear', availableVoiceModels: [{ id: 'ear' }, {}] });
  const transcribe = async (type = 'audio/wav', size = 1000) => {
    const response = await fetch(`${daemon.url}/workspace/voice/transcribe`, {
      method: 'POST',
      headers: { 'Content-Type': type },
      body: Buffer.alloc(size),
    });
    return { status: response.status, body: await response.json(), headers: response.headers };
  };
  expect((await transcribe()).body).toMatchObject({ text: 'the whole clip', model: 'ear' });
  expect((await transcribe('text/plain')).status).toBe(415);
  expect((await transcribe('audio/wav', 11_000_000)).status).toBe(413);
  service.script = { sentences: [], refuse: 401, refusal: 'secret of the service' };
  // As with live speech, the client gets a general message in place of the service's refusal.
  expect(await transcribe()).toMatchObject({
    status: 502,
    body: { error: 'Transcription failed. Try again.', code: 'voice_transcription_failed' },
  });
  // A service that is busy for a moment costs nobody a recording.
  service.script = { sentences: ['the whole clip'], refuse: 503, refusedRequests: 1 };
  expect((await transcribe()).body).toMatchObject({ text: 'the whole clip' });

  // Neither dictation is stopped, so the two hold both places. A recording by request counts
  // against the same limit and is turned away with 503.
  const first = await dictate(daemon, [SPEECH]);
  const second = await dictate(daemon, [SPEECH]);
  const full = await transcribe();
  expect([full.status, full.headers.get('Retry-After')]).toEqual([503, '5']);
  // A tab that is closed frees its place.
  first.socket.terminate();
  // The daemon notices the lost connection in its own time, so the request is repeated until it
  // gets a place.
  await expect.poll(async () => (await transcribe()).status).toBe(200);
  // An abort is an orderly end too, with code 1000, but its reason differs from the "done" that
  // follows a stop.
  second.socket.send('{"type":"abort"}');
  expect(await second.end).toEqual({ code: 1000, reason: 'aborted' });

  const change = (body: object) => daemon.call('POST', '/workspace/voice', body);
  // "other" is the second model from `startVoice`. A name outside the settings and an update
  // without content are refused below with codes of their own.
  expect((await change({ voiceModel: 'other', language: 'de' })).body).toMatchObject({
    voiceModel: 'other',
    language: 'de',
  });
  expect((await change({ voiceModel: 'none' })).body.code).toBe('unknown_voice_model');
  expect((await change({})).body.code).toBe('invalid_voice_update');
});
