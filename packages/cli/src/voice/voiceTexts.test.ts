import { expect, test } from 'vitest';
import { insertTranscript } from '../ui/hooks/voice/insertTranscript.ts';
import { sanitizeVoiceErrorMessage } from './errorRedaction.ts';
import { isKeytermEcho } from './keyterms/keytermEcho.ts';
import { capKeyterms, parseKeyterms } from './keyterms/keytermsContext.ts';
import { createRealtimeRecognition } from './serviceProtocol/realtimeRecognition.ts';
import { deriveWebSocketBase } from './streams/webSocketBase.ts';
import { normalizeBaseUrl, resolveLanguageCode } from './transcriptionConfig.ts';
import { resolveVoiceTransport } from './voiceModels.ts';
import { encodeWav } from './wavClip.ts';

test.each([
  ['https://ear.example:8443/compatible-mode/v1/', 'wss://ear.example:8443'],
  ['https://ear.example/api/v1', 'wss://ear.example/api'],
  ['https://ear.example/v1/compatible-mode/v1', 'wss://ear.example/v1'],
  ['http://ear.example/v1/compatible-mode', 'ws://ear.example/v1/compatible-mode'],
  ['wss://ear.example/v1?key=x#y', 'wss://ear.example'],
])('the sockets of %s are below %s', (baseUrl, expected) => {
  expect(deriveWebSocketBase(baseUrl)).toBe(expected);
});

test.each([
  ['https://ear.example/v1//', 'https://ear.example/v1'],
  ['no address', 'invalid baseUrl'],
  ['file:///etc/passwd', 'invalid baseUrl'],
  ['https://me:secret@ear.example', 'embedded credentials'],
])('base URL %s', (baseUrl, expected) => {
  let result: string;
  try {
    result = normalizeBaseUrl(baseUrl, 'ear');
  } catch (error) {
    result = String(error);
  }
  expect(result).toContain(expected);
});

test.each([
  ['tarn4-asr-flash', 'tarn-asr-chat'],
  ['tarn4-asr-flash-realtime', 'tarn-asr-realtime'],
  ['lumeri-asr-realtime-v2', 'lumeri-task-realtime'],
  ['gpt-5', 'unsupported'],
])('%s is reached by %s', (id, transport) => {
  expect(resolveVoiceTransport({ id })).toBe(transport);
  expect(resolveVoiceTransport({ id, voiceTransport: 'tarn-asr-chat' })).toBe('tarn-asr-chat');
});

test.each([
  ['', 0, 'hello', 'hello'],
  ['say', 3, ' hello\n', 'say hello'],
  ['say ', 4, 'hello', 'say hello'],
  ['say\n', 4, 'hello', 'say\nhello'],
  ['mend today', 5, 'the cache', 'mend the cache today'],
  ['👍 end', 1, 'so', '👍 so end'],
  ['keep', 4, ' \n', undefined],
  ['', 0, 'a\u001b[2Jb', 'a\\u001b[2Jb'],
])('into %j at %i: %j', (text, cursorOffset, transcript, expected) => {
  let inserted = '';
  const insert = (segment: string) => {
    inserted = segment;
  };
  expect(insertTranscript({ text, cursorOffset, insert }, transcript)).toBe(expected);
  expect(Boolean(inserted)).toBe(expected !== undefined);
});

test('terms that are too long make room for shorter ones, and there are 200 at most', () => {
  expect(capKeyterms(['x'.repeat(5_000), 'short'])).toEqual(['short']);
  expect(capKeyterms(Array.from({ length: 300 }, (_, index) => `t${index}`))).toHaveLength(200);
  expect(parseKeyterms('quorvex # cache\r\n# remark\n\nC#\nquorvex')).toEqual(['quorvex', 'C#']);
});

test.each([
  ['quorvex tallow', false],
  ['quorvex tallow brine mudlark', true],
  ['please start quorvex with tallow', false],
])('%j repeats the terms: %s', (transcript, isEcho) => {
  expect(isKeytermEcho(transcript, 'quorvex tallow brine mudlark')).toBe(isEcho);
});

test('no key is left in an error text, not even half of one at its end', () => {
  const text = sanitizeVoiceErrorMessage(
    `Authorization: Bearer abc.def token=xyz sk-12345 and ${'x'.repeat(200)} my-own-key`,
    'my-own-key',
  );
  expect(text).not.toMatch(/abc|xyz|12345|my-own/);
  expect(sanitizeVoiceErrorMessage('y'.repeat(400))).toHaveLength(303);
});

test.each([
  ['German', 'de'],
  ['deutsch', 'de'],
  ['de-DE', 'de'],
  ['auto', undefined],
  [undefined, undefined],
])('the language %s is %s', (language, code) => {
  expect(resolveLanguageCode(language)).toBe(code);
});

test('a recording without sound has only its header', () => {
  const clip = encodeWav(new Uint8Array());
  expect([clip.length, clip.readUInt32LE(4), clip.readUInt32LE(40)]).toEqual([44, 36, 0]);
});

const committed = (item_id: string) => ({ type: 'input_audio_buffer.committed', item_id });
const completed = (item_id: string, transcript: string) => ({
  type: 'conversation.item.input_audio_transcription.completed',
  item_id,
  transcript,
});
const EMPTY = { type: 'error', error: { code: 'input_audio_buffer_commit_empty' } };

test.each([
  ['tells only texts', [], [completed('1', 'one two')]],
  [
    'still writes down what was said before',
    [committed('1')],
    [completed('1', 'one'), committed('2'), completed('2', 'two')],
  ],
  [
    'had taken all of it, and writes the later part first',
    [committed('1'), committed('2')],
    [EMPTY, completed('2', 'two'), completed('1', 'one')],
  ],
])('the last words are waited for when a service %s', (_name, before, after) => {
  const protocol = createRealtimeRecognition({
    transport: 'tarn-asr-realtime',
    baseUrl: 'https://ear.example',
    model: 'ear',
  });
  for (const message of before) protocol.read(message);
  protocol.farewell();
  const events = after.map(message => protocol.read(message));
  expect(events.findIndex(event => event?.type === 'finished')).toBe(after.length - 1);
  expect(events.at(-1)).toEqual({ type: 'finished', text: 'one two' });
});
