/*
 * Checks the endpoint guard at two levels. The first table feeds bare addresses to the three
 * classifiers. The second sends whole base URLs through the guard with a faked look-up, and judges
 * each of them twice, without and with the user's permission.
 */
import { expect, test, vi } from 'vitest';
import {
  assertVoiceBaseUrlNetworkAllowed,
  isAlwaysBlockedVoiceAddress,
  isLoopbackVoiceAddress,
  isPrivateNetworkIp,
} from './endpointGuard.ts';

test.each([
  // [address, private, always blocked, loopback]
  ['8.8.8.8', false, false, false],
  ['10.0.0.1', true, false, false],
  ['100.100.100.200', true, true, false],
  ['100.64.0.1', true, false, false],
  ['169.254.169.254', true, true, false],
  ['127.0.0.1', false, true, true],
  ['127.0.0.2', false, true, true],
  ['0.0.0.0', true, true, false],
  ['::1', false, true, true],
  ['::', true, true, false],
  ['::a00:1', true, false, false],
  ['::ffff:10.0.0.1', true, false, false],
  ['64:ff9b::a9fe:a9fe', true, true, false],
  ['64:ff9b::808:808', false, false, false],
  ['64:ff9b::1:2:3', false, false, false],
  ['2002:a00:1::1', true, true, false],
  ['fd12::1', true, false, false],
  ['fd00:ec2::254', true, true, false],
  ['fe80::1', true, true, false],
  ['api.example.com', false, false, false],
])('%s', (address, isPrivate, isBlocked, isLoopback) => {
  expect([
    isPrivateNetworkIp(address),
    isAlwaysBlockedVoiceAddress(address),
    isLoopbackVoiceAddress(address),
  ]).toEqual([isPrivate, isBlocked, isLoopback]);
});

test.each([
  // [base URL, address of the host, as it is, with allowInsecureBaseUrl]
  ['https://ear.example/v1', '8.8.8.8', true, true],
  ['http://ear.example/v1', '8.8.8.8', false, true],
  ['wss://ear.example', '8.8.8.8', true, true],
  ['https://ear.example/v1', '10.0.0.7', false, true],
  ['https://localhost/v1', '127.0.0.1', false, true],
  ['https://localhost/v1', '10.0.0.7', false, false],
  ['https://ear.example/v1', '127.0.0.1', false, false],
  ['https://ear.example/v1', '169.254.169.254', false, false],
])('speech for %s at %s', async (baseUrl, address, isAllowed, isAllowedInsecurely) => {
  const lookupHost = vi.fn(async () => [{ address, family: 4 }]);
  // A refusal becomes false, and so does a success that hands back another address than the one
  // looked up.
  const judge = (allowInsecureBaseUrl: boolean) =>
    assertVoiceBaseUrlNetworkAllowed({ baseUrl, allowInsecureBaseUrl }, { lookupHost }).then(
      addresses => addresses[0]?.address === address,
      () => false,
    );
  expect([await judge(false), await judge(true)]).toEqual([isAllowed, isAllowedInsecurely]);
});
