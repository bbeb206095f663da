/*
 * Holds `isPublicIpAddress` against a table of addresses, among them IPv6 forms that are judged by
 * the IPv4 address inside them.
 */
import { expect, test } from 'vitest';
import { isPublicIpAddress } from './addressRanges.ts';

test.each([
  ['100.128.0.1', true],
  ['100.64.0.1', false],
  ['0.1.2.3', false],
  ['192.88.99.1', false],
  ['224.0.0.1', false],
  ['255.255.255.255', false],
  ['01.2.3.4', false],
  ['2606:4700::1111', true],
  ['::', false],
  ['[::1]', false],
  ['::ffff:127.0.0.1', false],
  ['::ffff:7f00:1', false],
  ['::ffff:8.8.8.8', true],
  ['::127.0.0.1', false],
  ['0:0:0:0:ffff:0:a00:1', false],
  ['2002:c0a8:101::1', false],
  ['2002:808:808::1', true],
  ['2001::f5ff:fffe', false],
  ['64:ff9b::a00:1', false],
  ['64:ff9b::102:304', true],
  ['64:ff9b:1::102:304', false],
  ['fd00::1', false],
  ['fe80::1%eth0', false],
  ['ff02::1', false],
  ['100::1', false],
  ['2001:db8::1', false],
  ['example.com', false],
])('%s is public: %s', (address, isPublic) => {
  expect(isPublicIpAddress(address)).toBe(isPublic);
});
