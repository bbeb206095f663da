/*
 * Runs the gates on made-up requests, without a server or a network. Most tests are tables: a row
 * holds the input and the expected verdict, where undefined means let through and a number is the
 * status of the refusal. The judgement about other users' connections gets its system table as
 * text, and the log limiter gets its clock as an argument, so neither depends on the machine or
 * the time of the run.
 */
import type { IncomingMessage } from 'node:http';
import { expect, test } from 'vitest';
import { AccessLines } from './accessLog.ts';
import { bearerAuth, singleTokenCredentials } from './bearerAuth.ts';
import { hostAllowlist } from './hostGate.ts';
import { createMutationGate } from './mutationGate.ts';
import { MutableOriginAllowlist, parseAllowOriginPatterns } from './originAllowlist.ts';
import { judgeOrigin } from './originGate.ts';
import { isOtherUsersEnd } from './otherUsers.ts';
import { isPreAuthWebShellRequest } from './webShellPreauth.ts';

/**
 * Fields in more replace the defaults whole, so a given socket loses the loopback address unless
 * it brings one. The socket has no server, which makes the listener the primary one, and no ports,
 * so the caller never counts as another user.
 */
const ask = (headers: Record<string, string>, more: object = {}) =>
  ({
    method: 'GET',
    url: '/',
    headers,
    socket: { remoteAddress: '127.0.0.1' },
    ...more,
  }) as unknown as IncomingMessage;

// The headers decide for /session/a: a navigation or an Accept of HTML opens it, JSON does not.
// The deeper /session/a/events stays closed even for HTML.
test.each<[string, string, Record<string, string>, boolean]>([
  ['GET', '/', {}, true],
  ['GET', '//', {}, true],
  ['GET', '///', {}, false],
  ['POST', '/', {}, false],
  ['GET', '/assets/Main.js?v=1', {}, true],
  ['GET', '/session/a', { 'sec-fetch-mode': 'navigate' }, true],
  ['GET', '/session/a/', { accept: ' Text/HTML' }, true],
  ['GET', '/session/a', { accept: 'application/json' }, false],
  ['GET', '/session/a/events', { accept: 'text/html' }, false],
  ['GET', '/capabilities', { accept: 'text/html' }, false],
])('%s %s with %j needs no token: %s', (method, url, headers, expected) => {
  expect(isPreAuthWebShellRequest(ask(headers, { method, url }))).toBe(expected);
});

// The blank after abc belongs to the token, so its digest differs. A lone Bearer has no blank
// behind it and fails the pattern; with blanks it matches but leaves an empty token, which is
// refused before any digest is compared.
test.each([
  ['Bearer abc', undefined],
  ['bEARER  \t abc', undefined],
  ['Bearer abc ', 401],
  ['Bearer', 401],
  ['Bearer  ', 401],
  [' Bearer abc', 401],
  ['Basic abc', 401],
  ['', 401],
])('credentials %j: %s', (authorization, status) => {
  const gate = bearerAuth(singleTokenCredentials('abc'));
  expect(gate(ask({ authorization }))?.status).toBe(status);
});

test.each([
  ['127.0.0.1', 8080, 'LOCALHOST:8080', undefined],
  ['127.0.0.1', 8080, 'localhost', 403],
  ['127.0.0.1', 80, 'localhost', undefined],
  ['127.0.0.1', 8080, 'evil.example:8080', 403],
  ['0.0.0.0', 8080, 'evil.example', undefined],
])('on %s:%s the name %s: %s', (bindHost, port, host, status) => {
  expect(hostAllowlist(bindHost, () => port)(ask({ host }))?.status).toBe(status);
});

// Without a token the listener is open, so the Bearer header is not even read and the container's
// name alone brings the 403. With a token the name no longer matters, only the credential.
test.each([
  ['localhost:8080', undefined, undefined],
  ['Host.Docker.Internal:8080', undefined, 403],
  ['host.docker.internal', undefined, 403],
  ['host.docker.internal:8080', 'abc', undefined],
])('to a caller at %s, a daemon with the token %s answers %s', (host, token, status) => {
  const gate = bearerAuth(singleTokenCredentials(token));
  expect(gate(ask({ host, authorization: 'Bearer abc' }))?.status).toBe(status);
});

/** Behind a proxy on the same machine every stranger comes from 127.0.0.1. */
test.each<[Record<string, string>, object, number | undefined]>([
  [{}, {}, undefined],
  [{ 'x-forwarded-for': '1.2.3.4' }, {}, 401],
  [{ forwarded: 'for=1.2.3.4' }, {}, 401],
  [{ via: '1.1 proxy' }, {}, 401],
  [{ 'x-real-ip': '1.2.3.4' }, {}, 401],
  [{ host: 'host.docker.internal:1' }, {}, 401],
  [{ origin: 'http://evil.example' }, {}, 401],
  [{ host: 'localhost:1', origin: 'http://localhost:1' }, {}, undefined],
  [{}, { socket: { remoteAddress: '192.168.0.7' } }, 401],
])('without a token, a strict route answers a caller with %j %j: %s', (headers, more, status) => {
  // With no token configured and no request marked as authenticated, the strict gate rests on
  // whether the caller looks like a local program.
  const rules = { tokenConfigured: false, trustedLoopbackMode: true, requireAuth: false };
  const [strict, plain] = [true, false].map(isStrict => createMutationGate(rules)({ isStrict }));
  expect(strict?.(ask(headers, more))?.status).toBe(status);
  expect(plain?.(ask(headers, more))).toBeUndefined();
});

/**
 * Rows as Linux prints them, with ports in hex: 1CFC is 7420, the daemon's, and D2F0 is 54000, the
 * caller's. Split at blanks, the eighth column is the owner and the tenth the inode.
 */
const LISTENER = '0: 0100007F:1CFC 00000000:0000 0A 0:0 00:0 0 1000 0 11 1';
const OUR_END = '1: 0100007F:1CFC 0100007F:D2F0 01 0:0 00:0 0 1000 0 12 1';
const callerEnd = (rest: string) => `2: 0100007F:D2F0 0100007F:1CFC 01 0:0 00:0 0 ${rest}`;

// A caller that is gone counts as another user only because the listener's row proves that the
// table can be read. The heading alone has no such row, so there nobody is suspected. Two rows
// with the same ports are both judged, and one foreign owner is enough.
test.each([
  ['of the same user', [LISTENER, OUR_END, callerEnd('1000 0 13 1')], false],
  ['of root', [LISTENER, OUR_END, callerEnd('0 0 13 1')], false],
  ['of another user', [LISTENER, OUR_END, callerEnd('65534 0 13 1')], true],
  ['that has hung up', [LISTENER, OUR_END, callerEnd('0 0 0 3')], true],
  ['that is gone', [LISTENER], true],
  [
    'of another user, with the ports of an own one on another address',
    [LISTENER, callerEnd('1000 0 13 1'), callerEnd('33 0 14 1')],
    true,
  ],
  ['on a system that tells nothing', ['sl local_address rem_address st'], false],
])('a caller %s', (_whose, rows, isOther) => {
  // These are the ports as the daemon's socket sees them; the caller's row holds them the other
  // way round.
  const ports = { localPort: 0x1cfc, remotePort: 0xd2f0 };
  expect(isOtherUsersEnd(rows.join('\n'), { ...ports, userId: 1000 })).toBe(isOther);
});

// A pattern must equal the origin that the URL parser gives back. It drops port 80 from http and
// lowers the host, so both of those spellings fail, while a bare localhost does not parse at all.
test.each([
  ['http://localhost:5173', true],
  ['*', true],
  ['http://localhost:5173/', false],
  ['http://Localhost', false],
  ['http://localhost:80', false],
  ['localhost', false],
])('the pattern %s may be given: %s', (pattern, isValid) => {
  const parse = () => parseAllowOriginPatterns([pattern]);
  if (isValid) expect(parse().allowAny).toBe(pattern === '*');
  else expect(parse).toThrow(/Invalid --allow-origin pattern/);
});

test.each<[string, string, Record<string, string>, number | undefined]>([
  ['a picture in a foreign page', '/standalone/session-options', { site: 'cross-site' }, 403],
  ['one in a page of another port', '/workspace/voice', { site: 'same-site' }, 403],
  ['a foreign link', '/workspace/voice', { site: 'cross-site', mode: 'navigate' }, 403],
  [
    'a foreign link to a conversation',
    '/session/a',
    { site: 'cross-site', mode: 'navigate' },
    undefined,
  ],
  ['our own page', '/workspace/voice', { site: 'same-origin' }, undefined],
  ['an address that the user has typed', '/workspace/voice', { site: 'none' }, undefined],
  ['a program', '/workspace/voice', {}, undefined],
])('without an origin, %s asks for %s', (_name, url, told, status) => {
  const headers = Object.fromEntries(
    Object.entries(told).map(([name, value]) => [`sec-fetch-${name}`, value]),
  );
  const judge = (patterns: string[]) =>
    judgeOrigin(
      ask(headers, { url }),
      new MutableOriginAllowlist(parseAllowOriginPatterns(patterns)),
    );
  // The link to a conversation passes though it is cross-site, because a navigation to /session/a
  // opens the page itself. With the star every row passes.
  expect(judge([])?.status).toBe(status);
  expect(judge(['*'])).toBeUndefined();
});

test('a flood of requests leaves few lines and a sum, and the next minute has its own', () => {
  const told: object[] = [];
  const lines = new AccessLines(2, counts => told.push(counts));
  let written = 0;
  const add = (status: number, now: number) => lines.add(status, () => written++, now);
  // 59,999 ms still lies in minute 0, where the limiter starts. The first two get a line and the
  // other five are counted: 204, 401 twice, 500 and 101. Nothing is told until a request of minute
  // 1 arrives.
  for (const status of [200, 200, 204, 401, 401, 500, 101]) add(status, 59_999);
  expect([written, told]).toEqual([2, []]);
  add(200, 60_000);
  expect(written).toBe(3);
  const none = { status3xx: 0, statusOther: 1 };
  expect(told).toEqual([{ suppressed: 5, status2xx: 1, status4xx: 2, status5xx: 1, ...none }]);
});
