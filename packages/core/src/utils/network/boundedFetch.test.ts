/*
 * Runs `boundedFetch` against small HTTP servers on this machine and checks the result it gives
 * for answers, redirects, limits and failures. A test gets a URL from `serve`, asks with `LIMITS`
 * or its own changes to them, and mostly reads the result through `describeAnswer`. Each server
 * lives only as long as its test.
 */
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test } from 'vitest';
import { type BoundedFetchResult, boundedFetch } from './boundedFetch.ts';

async function serve(answer: RequestListener): Promise<string> {
  // Port 0 lets the system choose a free one, which is known only once the server is listening.
  const server = createServer(answer).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => {
    // `close` alone would wait for open connections, such as those of requests that are never
    // answered.
    server.closeAllConnections();
    server.close();
  });
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

const LIMITS = { timeoutMs: 5_000, maxBytes: 1_000 };

test('a body arrives, and the whole answer comes back', async () => {
  const url = await serve(async (request, response) => {
    response.writeHead(418, 'Short', { 'x-method': request.method });
    response.end(`${request.headers['x-key']}: ${await text(request)}`);
  });
  const headers = { 'x-key': 'k' };
  const answer = await boundedFetch(url, { ...LIMITS, method: 'PUT', headers, body: 'tea' });
  // A 418 is still a `response`: `kind` tells that an answer came, `ok` whether its status means
  // success.
  expect(answer).toMatchObject({ kind: 'response', ok: false, status: 418, statusText: 'Short' });
  expect(describeAnswer(answer)).toBe('k: tea');
});

test('an answer that leads to another server takes no key there, and nothing that was sent', async () => {
  // Records what reaches the second server, so its length also proves which requests never arrived
  // there.
  const seen: string[] = [];
  const other = await serve((request, response) => {
    const { authorization, accept, 'x-api-key': key } = request.headers;
    seen.push(`${request.method} ${request.url} ${authorization} ${key} ${accept}`);
    response.end('other');
  });
  const first = await serve((request, response) => {
    // `/near` stays on the same server, `/far` goes to another port and so to another origin. A
    // 307 asks for the same method and body again, which is why a POST matters here.
    const location = request.url === '/near' ? '/there' : `${other}/there`;
    if (request.url === '/there') response.end(String(request.headers['x-api-key']));
    else response.writeHead(307, { location }).end();
  });
  const headers = { authorization: 'Bearer a', 'x-api-key': 'b', accept: 'text/plain' };
  const ask = (path: string, method: string, maxRedirects?: number) =>
    boundedFetch(first + path, {
      ...LIMITS,
      method,
      headers,
      ...(method === 'POST' && { body: 'secret' }),
      ...(maxRedirects !== undefined && { maxRedirects }),
    }).then(describeAnswer);
  // The key comes along, since the redirect stays on the same server.
  expect(await ask('/near', 'POST', 1)).toBe('b');
  expect(await ask('/far', 'GET', 1)).toBe('other');
  expect(seen).toEqual(['GET /there undefined undefined text/plain']);
  // Following this one would hand over the body, so it ends in an error that names the other
  // server.
  expect(await ask('/far', 'POST', 1)).toContain(`redirects to ${other}. Neither your key`);
  // Zero is a limit and gives an error; without `maxRedirects` the 307 itself comes back, with its
  // empty body.
  expect(await ask('/far', 'GET', 0)).toContain('redirects more than 0 times');
  // The caller decides where it goes on.
  expect(await ask('/far', 'GET')).toBe('');
  expect(seen).toHaveLength(1);
});

test('too long, too late or given up: each is told, and no error shows path or query', async () => {
  const url = await serve((request, response) => {
    // One byte more than `maxBytes` allows. A path that matches neither case gets no answer at
    // all, which keeps `/silent` waiting.
    if (request.url?.startsWith('/long')) response.end('x'.repeat(1_001));
    else if (request.url?.startsWith('/broken')) response.destroy();
  });
  const { host } = new URL(url);
  const ask = (path: string, options = {}) =>
    boundedFetch(`${url}${path}/bot-token?key=secret`, { ...LIMITS, ...options });
  // The order counts: the checks below pick results by their position.
  const results = await Promise.all([
    ask('/long'),
    ask('/silent', { timeoutMs: 50 }),
    ask('/silent', { signal: AbortSignal.timeout(50) }),
    ask('/broken'),
    boundedFetch(`http://me:pass@${host}/bot-token?key=secret`, LIMITS),
    boundedFetch('http://127.0.0.1:1/bot-token?key=secret', LIMITS),
  ]);
  expect(results.map(({ kind }) => kind)).toEqual([
    'too-large',
    'timeout',
    'aborted',
    'failed',
    'failed',
    'failed',
  ]);
  expect(describeAnswer(results[1])).toBe(`${host} did not answer within 0.05 seconds.`);
  expect(describeAnswer(results[5])).toBe('The request to 127.0.0.1:1 failed');
  for (const result of results) {
    const error = 'error' in result ? result.error : undefined;
    // Cause and stack are searched too, because a wrapped error could carry the full URL there.
    expect(`${error} ${error?.cause} ${error?.stack}`).not.toMatch(/bot-token|secret|pass@/);
  }
  // With `isAnswerCut` the same 1,001 bytes are no error: the first 1,000 come back.
  const start = await ask('/long', { isAnswerCut: true });
  expect(describeAnswer(start)).toHaveLength(LIMITS.maxBytes);
});

test('connects to the addresses that were judged, whatever the name leads to', async () => {
  const url = await serve((request, response) => response.end(request.headers.host));
  // Names under `.invalid` are reserved and never resolve, so an answer can only come by way of
  // `addresses`.
  const address = url.replace('127.0.0.1', 'nowhere.invalid');
  const addresses = [{ address: '127.0.0.1', family: 4 }];
  const answer = await boundedFetch(address, { ...LIMITS, addresses });
  // The server still sees the name and port from the URL in its Host header, not the address that
  // was used.
  expect(describeAnswer(answer)).toBe(new URL(address).host);
  const lost = await boundedFetch(address, { ...LIMITS, addresses: [] });
  expect(lost).toMatchObject({ kind: 'failed' });
});

function describeAnswer(answer: BoundedFetchResult | undefined): string | undefined {
  return answer?.kind === 'response' ? answer.body.toString() : answer?.error.message;
}
