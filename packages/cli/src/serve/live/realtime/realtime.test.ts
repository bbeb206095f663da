import { inspect } from 'node:util';
import { expect, test } from 'vitest';
import { parseAudioDelta } from './audioDelta.ts';
import { resolveLiveProviderCredential } from './credential.ts';
import { deriveTarnOmniRealtimeUrl, validateRealtimeEndpoint } from './endpoint.ts';
import { classifyRealtimeErrorKind, describeClose, sanitizeErrorText } from './realtimeErrors.ts';
import { SpokenOrder } from './spokenOrder.ts';

const PATH = '/api-ws/v1/realtime';

test.each([
  ['https://a.example/compatible-mode/v1?x=1', `wss://a.example${PATH}?x=1&model=m`],
  [`https://a.example${PATH}/`, `wss://a.example${PATH}?model=m`],
  [`wss://a.example${PATH}/?model=old`, `wss://a.example${PATH}/?model=m`],
  ['wss://a.example/eu', `wss://a.example/eu${PATH}?model=m`],
])('%s leads to %s', (endpoint, url) => {
  expect(deriveTarnOmniRealtimeUrl(endpoint, 'm')).toBe(url);
});

test.each([
  'nonsense',
  'https://api.lumeri.example',
  'wss://api.lumeri.example.evil.example',
  'wss://evilapi.lumeri.example',
  'wss://me:secret@api.lumeri.example',
  'wss://api.lumeri.example?access_token=x',
  'wss://api.lumeri.example?x-api-key=x',
])('the key is never sent to %s', endpoint => {
  expect(() => validateRealtimeEndpoint(endpoint)).toThrow('experimental.liveVoice.endpoint');
});

test('the key stays out of sight, and a new one wins over that of the settings', () => {
  const settings = { experimental: { liveVoice: { apiKey: ' stored ', enabled: true } } };
  const credential = resolveLiveProviderCredential(settings, { apiKey: 'given' });
  expect(inspect(credential) + JSON.stringify(credential)).not.toMatch(/stored|given/);
  expect(() => resolveLiveProviderCredential({})).toThrow('Live Voice is disabled.');
  const blank = { experimental: { liveVoice: { apiKey: '  ', endpoint: 'x', enabled: true } } };
  expect(() => resolveLiveProviderCredential(blank)).toThrow('key is not configured');
});

test.each([
  ['', 'Rate limit reached', undefined, 'transient'],
  ['', 'no', 503, 'transient'],
  ['connection_failed', 'invalid api key', undefined, 'transient'],
  ['', 'Invalid API-key given', undefined, 'configuration'],
  ['model_not_found', 'no', undefined, 'configuration'],
  ['', 'no', 403, 'configuration'],
  ['', 'something else', 418, 'protocol'],
] as const)('error %j %j %s is %s', (code, message, status, kind) => {
  expect(classifyRealtimeErrorKind(code, message, status)).toBe(kind);
});

test.each([
  [1006, '', 'transient'],
  [1008, 'the API key is invalid: authentication failed', 'configuration'],
  [1000, '', 'protocol'],
] as const)('a close with %i %j is %s', (code, reason, kind) => {
  expect(describeClose(code, reason).kind).toBe(kind);
});

test('a service that repeats the key doesn’t bring it to a screen', () => {
  expect(sanitizeErrorText('bad\u001b[2J key sk-1 sk-1', 'sk-1')).toBe(
    'bad key [REDACTED] [REDACTED]',
  );
});

test.each(['', 'AAAA', 'AA==', 'A*AA', '====', 5, 'A'.repeat(400_000)])(
  'no sound is made of %.10s',
  value => {
    expect(parseAudioDelta(value)).toBeUndefined();
  },
);

test('what was said stands in its order, though the question is understood after its answer', () => {
  const order = new SpokenOrder();
  order.begin('user', 'q');
  order.begin('assistant', 'a');
  order.append('a', 'I can');
  order.finish('a');
  expect(order.take()).toEqual([]);
  order.finish('q', 'Can you?');
  expect(order.take()).toEqual([
    { role: 'user', text: 'Can you?' },
    { role: 'assistant', text: 'I can' },
  ]);
  // A text that never comes doesn't keep the others for ever.
  order.begin('user', 'lost');
  for (const id of ['1', '2', '3']) {
    order.begin('assistant', id);
    order.finish(id, id);
  }
  // The last one is still being spoken.
  order.begin('assistant', 'open');
  order.append('open', 'Not yet');
  expect(order.take().map(({ text }) => text)).toEqual(['1', '2', '3']);
  order.finish('open', 'Not yet done.');
  expect(order.take().map(({ text }) => text)).toEqual(['Not yet done.']);
});
