import { inspect } from 'node:util';
import { getCpuTime } from '@tarn-code/testkit/conditions/cpuTime';
import { expect, test } from 'vitest';
import {
  createDispatcherFetch,
  getOrCreateSharedDispatcher,
} from '../../utils/network/dispatchers.ts';
import {
  extractHostnameFromProxyUrl,
  hasLocalOrProxyLikeHost,
  redactProxyCredentials,
  redactProxyError,
  redactRequestError,
} from './proxyRedaction.ts';

test.each([
  ['via http://me:p@ss@proxy:80/ now', 'via http://<redacted>@proxy:80/ now'],
  ['failed: me:p@ss@corp.net:80', 'failed: <redacted>@corp.net:80'],
  ['(token@gw-1.corp:80)', '(<redacted>@gw-1.corp:80)'],
  ['write to me@corp.net, please', 'write to me@corp.net, please'],
  ['npm/@scope/x@1.2', 'npm/@scope/x@1.2'],
])('%s', (text, redacted) => {
  expect(redactProxyCredentials(text)).toBe(redacted);
  expect(redactProxyCredentials(redacted)).toBe(redacted);
});

test('long texts without spaces are no burden', () => {
  const json = '{"a":1,'.repeat(100_000);
  const startedAt = getCpuTime();
  redactProxyCredentials(json);
  expect(getCpuTime() - startedAt).toBeLessThan(500);
});

test.each([
  ['localhost', true],
  ['10.0.0.1:3128', true],
  ['Proxy2.corp', true],
  ['eu-gw.corp', true],
  ['squid', true],
  ['proxyman.io', false],
])('%s looks like a proxy: %s', (host, expected) => {
  expect(hasLocalOrProxyLikeHost(host)).toBe(expected);
});

test.each([
  ['http://me:secret@proxy.corp:8080', 'proxy.corp:8080'],
  ['me:sec@ret@proxy.corp:8080', 'proxy.corp:8080'],
  ['proxy.corp', 'proxy.corp'],
])('%s is shown as %s', (url, shown) => {
  expect(extractHostnameFromProxyUrl(url)).toBe(shown);
});

test.each(['http://u:secret@127.0.0.1:1', 'http://u:secret@127.0.0.1:x'])(
  'nothing of an error from %s holds the password',
  async url => {
    const fetch = createDispatcherFetch(() => getOrCreateSharedDispatcher(url));
    const error = await fetch('http://example.test/').catch(failure => failure);
    expect(redactProxyError(error)).toBe(error);
    expect(inspect(error, { depth: 9, showHidden: true })).not.toContain('secret');
  },
);

test('an error that cannot be changed is replaced by its like; circles end', () => {
  class StatusError extends Error {
    status = 407;
  }
  const cause = new AggregateError([new Error('a http://u:secret@h')], 'b u:secret@h');
  cause.errors.push(cause);
  const error = Object.freeze(new StatusError('c http://u:secret@h', { cause }));
  const redacted = redactProxyError(error);
  expect(redacted).not.toBe(error);
  expect(redacted).toBeInstanceOf(StatusError);
  expect(redacted).toMatchObject({ status: 407, message: 'c http://<redacted>@h', cause });
  expect(inspect(redacted, { depth: 9 })).not.toContain('secret');
  expect(cause.errors[1]).toBe(cause);
});

test('a cancelled request is still known as one', () => {
  const cancelled = new DOMException('The request was cancelled.', 'AbortError');
  expect(redactRequestError(cancelled, 'a key of some length')).toBe(cancelled);
  const error = redactProxyError(new DOMException('to http://u:secret@h', 'TimeoutError'));
  expect(error).toMatchObject({ name: 'TimeoutError', message: 'to http://<redacted>@h' });
  expect(inspect(error, { showHidden: true })).not.toContain('secret');
});
