/*
 * Checks which tier and which counting key a request gets, and how many log lines a flood leaves.
 * The functions are called directly with hand-made values, so no server has to run.
 */
import type { IncomingMessage } from 'node:http';
import { expect, test } from 'vitest';
import { createSampledLogger } from './rateLimiter.ts';
import { createKeyExtractor, resolveTier } from './rateLimitTiers.ts';

test.each([
  ['POST', '/session/abc/prompt/', 'prompt'],
  ['GET', '/health/', undefined],
  ['OPTIONS', '/session/abc/prompt', undefined],
  ['DELETE', '/session/abc', 'mutation'],
  ['HEAD', '/workspace/settings', 'read'],
  ['GET', '/', 'read'],
  ['GET', '/session/abc/events', undefined],
  ['POST', '/session/abc/heartbeat', undefined],
  ['POST', '/acp/x', undefined],
  ['POST', '/workspaces/%2Fw/acp', undefined],
  ['POST', '/workspaces/%2Fw/session/abc/prompt', 'mutation'],
])('%s %s: %s', (method, path, tier) => {
  expect(resolveTier(method, path, true)).toBe(tier);
});

// A name of 129 characters is one over what isClientId takes, so it counts as none.
test.each([
  ['127.0.0.1', 'me', '::1', 'cid:me'],
  ['127.0.0.1', 'x'.repeat(129), '::1', 'anonymous'],
  ['0.0.0.0', 'me', '::ffff:10.0.0.7', '10.0.0.7:me'],
  ['0.0.0.0', undefined, undefined, 'unknown'],
])('bound to %s, client %s of %s: %s', (hostname, clientId, remoteAddress, key) => {
  const request = { headers: { 'x-tarn-client-id': clientId }, socket: { remoteAddress } };
  expect(createKeyExtractor(hostname)(request as unknown as IncomingMessage)).toBe(key);
});

// Calls 1, 100 and 200 are told: 98 were held back between the first two, 99 between the next two,
// and the last 50 stay untold.
test('a flood of refusals makes few lines', () => {
  const lines: number[] = [];
  const logger = createSampledLogger((_kind, _key, suppressed) => lines.push(suppressed));
  for (let count = 0; count < 250; count++) logger.log('read', 'me');
  expect(lines).toEqual([0, 98, 99]);
});
