/** Clients of `tarn serve` dictate: a whole recording, and speech as it is spoken. */
import { once } from 'node:events';
import { join } from 'node:path';
import {
  type SpeechScript,
  startSpeechService,
} from '@tarn-code/testkit/speechService/startSpeechService';
import { expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { startDaemon, type TestDaemon } from './support/daemon.ts';
import { endAfterTest, home, useModelAndHome } from './support/scenario.ts';

useModelAndHome();

async function startVoice(voiceTransport: string, script: SpeechScript) {
  const service = await startSpeechService(script);
  endAfterTest(service.close);
  const ear = { id: 'ear', baseUrl: service.url, voiceTransport, allowInsecureBaseUrl: true };
  home.write(join(home.tarnHome, 'settings.json'), {
    voiceModel: 'openai:ear',
    modelProviders: { openai: [ear, { ...ear, id: 'other' }] },
  });
  return service;
}

/** Says as much as the frames hold, and gives what came back. */
async function dictate({ url }: TestDaemon, frames: ReadonlyArray<Buffer | string>) {
  const socket = new WebSocket(`${url.replace('http', 'ws')}/workspace/voice/stream`);
  const messages: Array<Record<string, unknown>> = [];
  socket.on('message', data => messages.push(JSON.parse(String(data))));
  await once(socket, 'open');
  for (const frame of frames) socket.send(frame);
  const end = once(socket, 'close').then(([code, reason]) => ({ code, reason: String(reason) }));
  return { socket, messages, end };
}

const SPEECH = Buffer.alloc(16_000, 1);
const STOP = '{"type":"stop"}';

test.each(['tarn-asr-chat', 'lumeri-task-realtime'])('a client speaks: %s', async transport => {
  const service = await startVoice(transport, { sentences: ['first', 'second'] });
  const daemon = await startDaemon();
  const { messages, end } = await dictate(daemon, ['{"type":"start"}', SPEECH, SPEECH, STOP]);
  expect(await end).toEqual({ code: 1000, reason: 'done' });
  const streaming = transport !== 'tarn-asr-chat';
  expect(messages[0]).toEqual({ type: 'ready', streaming, model: 'ear' });
  expect(messages.at(-1)).toEqual({ type: 'final', text: 'first second' });
  expect(service.heard[0]?.audio).toHaveLength(SPEECH.length * 2);

  service.script = { sentences: [], refuse: 401, refusal: 'secret of the service' };
  const failed = await dictate(daemon, [SPEECH, STOP]);
  expect((await failed.end).code).toBe(1011);
  expect(failed.messages.at(-1)).toEqual({
    type: 'error',
    message: 'Transcription failed. Try again.',
  });
});

test('a recording by request; places for two; the settings of dictation', async () => {
  await startVoice('tarn-asr-chat', { sentences: ['the whole clip'] });
  const daemon = await startDaemon();
  const { body: status } = await daemon.call('GET', '/workspace/voice');
  expect(status).toMatchObject({ voiceModel: 'ear', availableVoiceModels: [{ id: 'ear' }, {}] });
  const transcribe = async (type = 'audio/wav') => {
    const response = await fetch(`${daemon.url}/workspace/voice/transcribe`, {
      method: 'POST',
      headers: { 'Content-Type': type },
      body: Buffer.alloc(1000),
    });
    return { status: response.status, body: await response.json(), headers: response.headers };
  };
  expect((await transcribe()).body).toMatchObject({ text: 'the whole clip', model: 'ear' });
  expect((await transcribe('text/plain')).status).toBe(415);

  const first = await dictate(daemon, [SPEECH]);
  const second = await dictate(daemon, [SPEECH]);
  const full = await transcribe();
  expect([full.status, full.headers.get('Retry-After')]).toEqual([503, '5']);
  // A tab that is closed frees its place.
  first.socket.terminate();
  await expect.poll(async () => (await transcribe()).status).toBe(200);
  second.socket.send('{"type":"abort"}');
  expect(await second.end).toEqual({ code: 1000, reason: 'aborted' });

  const change = (body: object) => daemon.call('POST', '/workspace/voice', body);
  expect((await change({ voiceModel: 'other', language: 'de' })).body).toMatchObject({
    voiceModel: 'other',
    language: 'de',
  });
  expect((await change({ voiceModel: 'none' })).body.code).toBe('unknown_voice_model');
  expect((await change({})).body.code).toBe('invalid_voice_update');
});
