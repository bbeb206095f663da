/*
 * Checks the rules that are derived from a server's configuration, and with them the retrying of
 * failed network operations and the recognition of a stream request. Most cases are tables of an
 * input and its expected result, chosen at the edges of a rule. No server is started; the retry
 * test runs on fake timers, which it has to put back itself.
 */
import { expect, test, vi } from 'vitest';
import {
  discoveryTimeoutFor,
  fingerprint,
  isEnabled,
  mcpSessionMetadataKey,
  mcpVersionNegotiationFor,
  populateMcpServerCommand,
} from './mcpConfigKeys.ts';
import { isStreamableHttpGetSseRequest } from './mcpFetch.ts';
import { isTransientNetworkError, retryWithBackoff } from './mcpRetry.ts';
import type { MCPServerConfig } from './mcpServerConfig.ts';

// Given values are held between 100 and 300,000 ms. NaN counts as not given, so the default for
// local servers applies, and an 'sdk' server gets that default too.
test.each<[MCPServerConfig, number]>([
  [{ command: 'x', discoveryTimeoutMs: 1 }, 100],
  [{ command: 'x', discoveryTimeoutMs: 1e9 }, 300_000],
  [{ command: 'x', discoveryTimeoutMs: Number.NaN }, 30_000],
  [{ url: 'https://h' }, 5_000],
  [{ type: 'sdk' }, 30_000],
])('%j has %i ms for discovery', (config, expected) => {
  expect(discoveryTimeoutFor(config)).toBe(expected);
});

// The third row leaves no time to probe: 5,000 ms for discovery less 5,000 ms kept for the older
// handshake is 0. In the first, 30,000 less 5,000 is 25,000, which is capped at 5,000.
test.each<[MCPServerConfig, object]>([
  [
    { command: 'x', versionNegotiation: 'auto' },
    { mode: 'auto', probe: { timeoutMs: 5_000 } },
  ],
  [{ httpUrl: 'https://h', versionNegotiation: 'auto' }, { mode: 'legacy' }],
  [{ command: 'x', versionNegotiation: 'auto', discoveryTimeoutMs: 5_000 }, { mode: 'legacy' }],
  [{ command: 'x' }, { mode: 'legacy' }],
])('%j asks for the protocol version with %j', (config, expected) => {
  expect(mcpVersionNegotiationFor(config)).toEqual(expected);
});

// An entry with parentheses matches by its name when including but not when excluding. An empty
// include list lets nothing through, unlike a missing one.
test.each<[MCPServerConfig, boolean]>([
  [{ includeTools: ['search(query)'] }, true],
  [{ excludeTools: ['search(query)'] }, true],
  [{ includeTools: [] }, false],
  [{ includeTools: ['search'], excludeTools: ['search'] }, false],
  [{ includeTools: ['research'] }, false],
])('%j lets "search" through: %s', (config, expected) => {
  expect(isEnabled({ name: 'search' }, 's', config)).toBe(expected);
});

test('only what changes the way to a server changes its fingerprint', () => {
  const server = {
    command: 'x',
    env: { A: '1', B: '2' },
    oauth: { enabled: true, scopes: ['a', 'b'] },
  };
  const same: MCPServerConfig = {
    ...server,
    trust: true,
    includeTools: ['x'],
    env: { B: '2', A: '1' },
    oauth: { enabled: true, scopes: ['b', 'a'] },
  };
  expect(fingerprint(same)).toBe(fingerprint(server));
  expect(fingerprint({ ...server, env: { A: '1' } })).not.toBe(fingerprint(server));
  // For the same reason the two must differ here: the empty list is kept as a list, the missing
  // one becomes null.
  expect(mcpSessionMetadataKey({ includeTools: [] })).not.toBe(mcpSessionMetadataKey({}));
});

test('the server of a command line gets a folder, like every local one without its own', () => {
  const servers = { far: { httpUrl: 'https://h' }, near: { command: 'n', cwd: '/n' } };
  expect(populateMcpServerCommand(servers, 'run "a b" c', '/w')).toEqual({
    ...servers,
    mcp: { command: 'run', args: ['a b', 'c'], cwd: '/w' },
  });
  // The parser returns the pipe as an operator object and not as a string, which is what gets the
  // line rejected.
  expect(() => populateMcpServerCommand({}, 'run | sh')).toThrow('failed to parse');
});

// A 401 or the given code outweighs a connection error in the same message, and the 500 inside
// 5000 is not taken for a status.
test.each([
  ['connect ECONNREFUSED', undefined, true],
  ['ECONNRESET after 401', undefined, false],
  ['ECONNRESET', -32602, false],
  ['HTTP 503', undefined, true],
  ['HTTP 500: broken', undefined, true],
  ['took 5000 ms', undefined, false],
  ['no', undefined, false],
])('%s (%s) may go away by itself: %s', (message, code, expected) => {
  expect(isTransientNetworkError(Object.assign(new Error(message), { code }))).toBe(expected);
});

test('three more attempts, each after twice the time', async () => {
  vi.useFakeTimers();
  const operation = vi.fn(async () => {
    throw new Error('EPIPE');
  });
  // The catch is attached at once, so the rejection is already handled when it occurs while the
  // timers are moved on.
  const run = retryWithBackoff(operation, 'x', { baseDelayMs: 10 }).catch(error => error);
  // The waits are 10, 20 and 40 ms, so attempts fall at 0, 10, 30 and 70 ms: three by 69 ms, the
  // fourth one millisecond later.
  await vi.advanceTimersByTimeAsync(69);
  expect(operation).toHaveBeenCalledTimes(3);
  await vi.advanceTimersByTimeAsync(1);
  vi.useRealTimers();
  expect(await run).toMatchObject({ message: 'EPIPE' });
  expect(operation).toHaveBeenCalledTimes(4);
});

// Neither the header's name nor its value depends on case. A Last-Event-ID or another method than
// GET rules the request out.
test.each([
  [{ headers: { Accept: 'application/json, Text/Event-Stream;q=1' } }, true],
  [{ headers: { accept: 'text/event-stream', 'Last-Event-ID': '1' } }, false],
  [{ method: 'POST', headers: { accept: 'text/event-stream' } }, false],
])('%j opens the stream of the server: %s', (request, expected) => {
  expect(isStreamableHttpGetSseRequest(request)).toBe(expected);
});
