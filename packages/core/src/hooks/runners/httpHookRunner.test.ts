/*
 * Exercises the HTTP hook runner together with its parts: the address check, the URL list, header
 * filling and text cutting. The first tests call those parts directly with tables of cases. The
 * later ones start a real server on the loopback address through serve and send a hook to it
 * through call or execute, so the whole path from URL to result runs. Servers register a closer
 * that the afterEach step uses up, and names are resolved from a fixed table, so no test depends
 * on real DNS.
 */
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, expect, test } from 'vitest';
import type { ResolveHost } from '../../utils/network/networkTarget.ts';
import type { HookInput, HttpHookConfig } from '../hookTypes.ts';
import { validateResolvedHost } from './addressGuard.ts';
import { interpolateEnvVars } from './headerValues.ts';
import { HttpHookRunner, truncateOutput } from './httpHookRunner.ts';
import { UrlValidator } from './urlValidator.ts';

/**
 * inner.test has a public address before a private one. It is expected to be refused like a
 * private host, so one bad address in the list is enough, wherever it stands.
 */
const NAMES: Readonly<Record<string, string[]>> = {
  'inner.test': ['8.8.8.8', '192.168.1.10'],
  'cloud.test': ['169.254.169.254'],
  'web.test': ['8.8.8.8'],
};
/**
 * Throws for a name outside the table, as a failed lookup would. The nowhere.test case expects
 * such a host to pass the check all the same.
 */
const resolve: ResolveHost = async host => {
  const addresses = NAMES[host];
  if (!addresses) throw new Error('unknown');
  return addresses.map(address => ({ address, family: 4 }));
};

test.each([
  ['127.0.0.1', true, true],
  ['[::1]', true, true],
  ['172.32.0.1', true, true],
  ['100.128.0.1', true, true],
  ['[::ffff:8.8.8.8]', true, true],
  ['web.test', true, true],
  ['nowhere.test', true, true],
  ['10.1.2.3', false, true],
  ['172.31.0.1', false, true],
  ['100.64.0.1', false, true],
  ['192.168.0.1.', false, true],
  ['0.0.0.0', false, true],
  ['[fd00::1]', false, true],
  ['[fe80::1]', false, true],
  ['[::]', false, true],
  ['[::ffff:a00:1]', false, true],
  ['inner.test', false, true],
  ['169.254.169.254', false, false],
  ['[::ffff:169.254.169.254]', false, false],
  ['[fd00:ec2:0::254]', false, false],
  ['Metadata.Google.Internal.', false, false],
  ['cloud.test', false, false],
])('%s may be called: %s, with the private network allowed: %s', async (host, usually, allowed) => {
  expect((await validateResolvedHost(host, false, resolve)).ok).toBe(usually);
  expect((await validateResolvedHost(host, true, resolve)).ok).toBe(allowed);
});

// Port 90001 is beyond 65535, so that URL can't be parsed and is refused, though its text starts
// with the allowed one. The evil.test rows hold the allowed host text in the path or the query,
// where a wildcard for the host must not reach.
test.each([
  [[], 'https://any.test/x', true],
  [[], 'file:///etc/passwd', false],
  [['https://a.test/hook'], 'https://a.test/hook', true],
  [['https://a.test'], 'https://a.test/', true],
  [['http://127.0.0.1:9000'], 'http://127.0.0.1:9000/guard?x=1', true],
  [['http://127.0.0.1:9000'], 'http://127.0.0.1:90001/guard', false],
  [['https://*.a.test'], 'https://b.a.test/guard', true],
  [['https://a.test/hook'], 'https://a.test/hook2', false],
  [['https://a.test/*'], 'https://a.test/x/y?z=1', true],
  [['https://*.a.test/*'], 'https://b.a.test/x', true],
  [['https://*.a.test/*'], 'https://evil.test/b.a.test/x', false],
  [['https://*.a.test/*'], 'https://evil.test?.a.test/x', false],
])('allowed %j, called %s: %s', (allowed, url, isAllowed) => {
  expect(new UrlValidator(allowed).isAllowed(url)).toBe(isAllowed);
});

test('headers hold the variables that were allowed, and no line break', () => {
  const env = { KEY: 'k', OTHER: 'o', TARN_SERVER_TOKEN: 't', LINES: 'a\r\nx-admin: 1' };
  const fill = (value: string) =>
    interpolateEnvVars(value, ['KEY', 'UNSET', 'TARN_SERVER_TOKEN', 'LINES'], env);
  // KEY is filled in both spellings. OTHER is not on the list, UNSET has no value, and
  // TARN_SERVER_TOKEN stays empty although it is listed, which leaves the bare slashes.
  expect(fill('Bearer $KEY/${KEY}/$OTHER/$UNSET/$TARN_SERVER_TOKEN/')).toBe('Bearer k/k////');
  // Only the line break goes and the rest of the value stays, so x-admin can't become a header of
  // its own.
  expect(fill('$LINES')).toBe('ax-admin: 1');
});

test('long texts are cut', () => {
  expect(truncateOutput('x'.repeat(10_001))).toBe(
    `${'x'.repeat(10_000)}\n... [truncated, 1 more characters]`,
  );
});

const closers: Array<() => void> = [];
afterEach(() => {
  // splice(0) empties the list while handing out its content, so no server is closed a second time
  // after a later test.
  for (const close of closers.splice(0)) close();
});

async function serve(listener: RequestListener): Promise<number> {
  // Port 0 lets the system pick a free port, so tests can run side by side.
  const server = createServer(listener).listen(0, '127.0.0.1');
  closers.push(() => {
    // Open connections are dropped first, since close waits for them and the /silent request is
    // never answered.
    server.closeAllConnections();
    server.close();
  });
  // address() gives null until the server listens. The event is emitted later than the listen
  // call, so it can't be missed here.
  await new Promise(done => server.once('listening', done));
  return (server.address() as AddressInfo).port;
}

function call(url: string, fields: Partial<HttpHookConfig> = {}, resolver: ResolveHost = resolve) {
  const runner = new HttpHookRunner([], false, resolver);
  return execute(runner, { type: 'http', url, ...fields }, 's');
}

function execute(runner: HttpHookRunner, hook: HttpHookConfig, session_id: string) {
  const input: HookInput = {
    session_id,
    transcript_path: '',
    cwd: '',
    timestamp: '',
    hook_event_name: 'Stop',
  };
  return runner.execute(hook, 'Stop', input);
}

test('connects to the checked address, whatever the name says the next time', async () => {
  const port = await serve((_, response) => response.end('fine'));
  let asked = 0;
  // The first lookup gives the loopback address and later ones would give a refused one. Success
  // with a single lookup shows that the connection uses the checked address and doesn't resolve
  // the name again.
  const result = await call(`http://changing.test:${port}/`, {}, async () => [
    { address: asked++ === 0 ? '127.0.0.1' : '169.254.169.254', family: 4 },
  ]);
  expect(result).toMatchObject({ success: true, output: { systemMessage: 'fine' } });
  expect(asked).toBe(1);
});

test('a redirect, a refusal and silence are failures', async () => {
  const port = await serve((request, response) => {
    // Returning without an answer keeps the request open, so only the 100 ms limit can end it.
    if (request.url === '/silent') return;
    response
      .writeHead(request.url === '/moved' ? 302 : 500, { location: 'http://10.0.0.1/' })
      .end();
  });
  const moved = await call(`http://127.0.0.1:${port}/moved`);
  expect(moved.error?.message).toContain('302');
  expect((await call(`http://127.0.0.1:${port}/`)).success).toBe(false);
  const silent = await call(`http://127.0.0.1:${port}/silent`, { timeout: 100 });
  expect(silent.error?.message).toBe('Hook timed out after 100ms');
});

test('a refusal that is too long to be read is obeyed', async () => {
  const port = await serve((_, response) => {
    response.setHeader('content-type', 'application/json');
    // The body is about twice the limit of 1,048,576 bytes, so what arrives is no valid JSON. The
    // expected deny can't come from parsing, which would give an output without a decision.
    response.end(JSON.stringify({ decision: 'block', reason: 'x'.repeat(2_000_000) }));
  });
  const { output } = await call(`http://127.0.0.1:${port}/`);
  expect(output?.decision).toBe('deny');
});

test('a hook that runs once does so in each session', async () => {
  let calls = 0;
  const port = await serve((_, response) => response.end(String(++calls)));
  const runner = new HttpHookRunner([]);
  const hook = { type: 'http', url: `http://127.0.0.1:${port}/`, once: true } as const;
  // The calls run one after the other: the first a is sent, the second is skipped, and b starts a
  // new session, which makes two.
  for (const session of ['a', 'a', 'b']) await execute(runner, hook, session);
  expect(calls).toBe(2);
});
