/*
 * Checks the settings by themselves and then the guard against real HTTP servers on the loopback
 * address. Each server takes its answers from a callback and notes the messages it gets, so a test
 * can compare both the decision and the traffic. Helpers build a correct greeting, decision and
 * call, of which a case changes one point. The servers of a test are kept in a shared list and
 * ended after it.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, describe, expect, test } from 'vitest';
import { createDaemonToolGuard, PROMPTLESS_PROVIDER_DENIAL } from './daemonToolGuard.ts';
import {
  createExternalToolGuard,
  normalizeEndpoint,
  normalizeTimeout,
  normalizeToken,
} from './externalToolGuard.ts';
import type { ToolGuardRequest } from './guardRequest.ts';

// The second column is the normalized address for good values and a piece of the error message for
// bad ones; `://` tells them apart.
test.each([
  ['http://127.0.0.1:9000', 'http://127.0.0.1:9000/'],
  ['https://LOCALHOST/', 'https://localhost/'],
  ['http://[::1]:9000/', 'http://[::1]:9000/'],
  ['http://127.0.0.1:9000/guard', 'origin-only'],
  ['http://127.0.0.1:9000/?', 'origin-only'],
  ['http://127.0.0.1:9000/#x', 'origin-only'],
  ['http://me@127.0.0.1:9000', 'origin-only'],
  ['http://10.0.0.5:9000', 'origin-only'],
  ['ws://127.0.0.1:9000', 'origin-only'],
  ['localhost:9000', 'origin-only'],
  ['127.0.0.1', 'absolute loopback'],
  [9000, 'absolute loopback'],
])('the endpoint %s: %s', (value, expected) => {
  if (expected.includes('://')) expect(normalizeEndpoint(value).href).toBe(expected);
  else expect(() => normalizeEndpoint(value)).toThrow(expected);
});

test('token and time-out have limits, and the token is in no message', () => {
  // The blanks around it are trimmed before the length is measured, so 8,194 characters pass as
  // 8,192.
  expect(normalizeToken(` ${'x'.repeat(8_192)} `)).toHaveLength(8_192);
  // The line break in 'secret\n' would vanish in trimming, and the token must be refused all the
  // same.
  for (const token of ['x'.repeat(8_193), ' ', 'secret\n', undefined]) {
    expect(() => normalizeToken(token)).toThrow(/^Invalid \w+: expected a non-blank token/);
  }
  // Both ends of the range are allowed, and undefined stands for the default.
  expect([undefined, 100, 60_000].map(value => normalizeTimeout(value))).toEqual([
    5_000, 100, 60_000,
  ]);
  // The string '100' shows that nothing is converted to a number.
  for (const timeout of [1.5, 99, 60_001, '100']) {
    expect(() => normalizeTimeout(timeout)).toThrow('expected an integer in [100, 60000] ms');
  }
});

/**
 * Path and header come from the HTTP request, the rest from its JSON body. The nonce belongs to a
 * greeting, the requestId to a question about a call.
 */
interface Message {
  path: string;
  authorization: string | undefined;
  protocolVersion: number;
  nonce?: string;
  requestId?: string;
}
type Answer = object | string | number | undefined;

/** Ends the servers of a test. */
const servers: Array<ReturnType<typeof createServer>> = [];
afterEach(() => {
  // `splice(0)` empties the list while handing out its servers, so none is closed again after the
  // next test.
  for (const server of servers.splice(0)) {
    // Silent answers leave connections open, and a plain close would wait for them.
    server.closeAllConnections();
    server.close();
  }
});

/** Without an answer the service keeps silent; a number is a status with a redirect. */
async function serve(answer: (message: Message) => Answer) {
  const messages: Message[] = [];
  const server = createServer(async (request: IncomingMessage, response: ServerResponse) => {
    const { authorization } = request.headers;
    const body = JSON.parse(Buffer.concat(await request.toArray()).toString());
    const message: Message = { path: request.url ?? '', authorization, ...body };
    messages.push(message);
    const reply = answer(message);
    // The response is never ended, so the guard has to give up by its own time limit.
    if (reply === undefined) return;
    if (typeof reply === 'number') response.writeHead(reply, { location: '/prepare' });
    response.end(typeof reply === 'object' ? JSON.stringify(reply) : String(reply));
  });
  servers.push(server);
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  // 300 ms keeps the silent case short and is still above the minimum of 100.
  const guard = createExternalToolGuard({
    endpoint: `http://127.0.0.1:${port}`,
    token: 'key',
    timeoutMs: 300,
  });
  return { guard, messages, server };
}

const greet = ({ protocolVersion, nonce }: Message) => ({
  protocolVersion,
  nonce,
  capabilities: { prepare: true },
});
/**
 * The decision is spread last so that a case can also overwrite the version or the requestId, as
 * 'another call' does with '7'.
 */
const decide = (decision: object) => (message: Message) =>
  message.path === '/handshake'
    ? greet(message)
    : { protocolVersion: 1, requestId: message.requestId, ...decision };

/**
 * The signal lasts 9 seconds, far longer than the guard's 300 ms, so a silent service is given up
 * by the guard and not by the caller.
 */
const call = (more: Partial<ToolGuardRequest> = {}): ToolGuardRequest => ({
  callId: '1',
  toolName: 'read_file',
  args: { path: 'a' },
  signal: AbortSignal.timeout(9_000),
  effectiveCwd: '/w',
  promptId: 'p',
  ...more,
});

describe('the service', () => {
  test('is greeted once and told of each call; only its exact yes lets one run', async () => {
    const { guard, messages } = await serve(decide({ allowed: true }));
    // All three begin before the greeting is answered and have to share it: one handshake and
    // three questions make four messages.
    const calls = ['1', '2', '3'].map(callId => guard(call({ callId })));
    expect(await Promise.all(calls)).toEqual(Array(3).fill({ allowed: true }));
    expect(messages.map(({ path }) => path).sort()).toEqual([
      '/handshake',
      '/prepare',
      '/prepare',
      '/prepare',
    ]);
    // The last message is a question in any order of the three, since none is sent before the
    // handshake is done.
    expect(messages.at(-1)).toMatchObject({
      authorization: 'Bearer key',
      protocolVersion: 1,
      toolName: 'read_file',
      args: { path: 'a' },
      effectiveCwd: '/w',
      promptId: 'p',
    });
  });

  // An expected object is the decision itself; an expected string is part of the error that the
  // guard rejects with. The 70,000 blanks lie above the limit of 65,536 bytes.
  test.each<[string, (message: Message) => Answer, string | object]>([
    ['no', decide({ allowed: false, reason: 'late' }), { allowed: false, reason: 'late' }],
    ['no, and nothing more', decide({ allowed: false }), { allowed: false }],
    ['yes, with a reason', decide({ allowed: true, reason: null }), 'contains a reason'],
    ['a reason that turns round', decide({ allowed: false, reason: '\u202ex' }), 'unsafe reason'],
    ['a long reason', decide({ allowed: false, reason: 'x'.repeat(501) }), 'unsafe reason'],
    ['one key too many', decide({ allowed: true, more: 1 }), 'response is invalid'],
    ['another call', decide({ allowed: true, requestId: '7' }), 'response is invalid'],
    ['another version', decide({ allowed: true, protocolVersion: 2 }), 'response is invalid'],
    ['"true"', decide({ allowed: 'true' }), 'response is invalid'],
    ['no JSON', it => (it.path === '/prepare' ? 'yes' : greet(it)), 'JSON'],
    ['too much', it => (it.path === '/prepare' ? ' '.repeat(70_000) : greet(it)), 'too long'],
    ['elsewhere', it => (it.path === '/prepare' ? 307 : greet(it)), 'answered 307'],
    ['nothing', it => (it.path === '/prepare' ? undefined : greet(it)), 'did not answer'],
    ['an old greeting', it => ({ ...greet(it), nonce: 'old' }), 'incompatible'],
    [
      'half a greeting',
      it => ({ ...greet(it), capabilities: { prepare: 1 } }),
      'handshake response is incompatible',
    ],
  ])('answers %s', async (_case, answer, expected) => {
    const { guard } = await serve(answer);
    if (typeof expected === 'object') expect(await guard(call())).toEqual(expected);
    else await expect(guard(call())).rejects.toThrow(expected);
  });

  test('is greeted anew when it was gone, and a cancelled call waits for nothing', async () => {
    let isGone = false;
    const { guard, messages } = await serve(message =>
      isGone ? undefined : decide({ allowed: true })(message),
    );
    await guard(call());
    // From here the service is silent. The next call fails on its question, which drops the old
    // greeting, so the call after it has to greet again.
    isGone = true;
    await expect(guard(call())).rejects.toThrow();
    isGone = false;
    expect(await guard(call())).toEqual({ allowed: true });
    expect(messages.filter(({ path }) => path === '/handshake')).toHaveLength(2);
    await expect(guard(call({ signal: AbortSignal.abort() }))).rejects.toThrow();
    // Two greetings and three questions, one of them unanswered. The cancelled call added nothing.
    expect(messages).toHaveLength(5);
  });

  test('is asked only about what the built-in guard lets through, and for a prompt', async () => {
    const { guard, messages } = await serve(decide({ allowed: true }));
    const daemonGuard = createDaemonToolGuard(guard);
    // The directory depends on a variable that the line does not set, so the built-in guard
    // refuses before the service is asked.
    const shell = { toolName: 'run_shell_command', args: { command: 'git -C "$X" push' } };
    expect(await daemonGuard(call(shell))).toMatchObject({ allowed: false });
    expect(await daemonGuard(call({ promptId: undefined }))).toEqual({
      allowed: false,
      reason: PROMPTLESS_PROVIDER_DENIAL,
    });
    expect(await daemonGuard(call({ toolName: 'agent' }))).toMatchObject({ allowed: false });
    // Not even a greeting was sent, because the guard greets with its first call and none of the
    // three refusals got that far.
    expect(messages).toEqual([]);
    // Shows that the refusals above were not due to a service out of reach.
    expect(await daemonGuard(call())).toEqual({ allowed: true });
  });
});
