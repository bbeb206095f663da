import { expect, test } from 'vitest';
import { findRelayObstacle, getFileAddress } from './relayAccess.ts';

const device = { deviceId: 'phone', deviceToken: 'secret', appSecret: '' };

test.each([
  ['wss://relay.example.com/ws', undefined],
  ['ws://localhost:9000', undefined],
  ['ws://127.0.0.1:9000', undefined],
  ['ws://192.168.1.20', undefined],
  ['ws://172.31.0.1', undefined],
  ['ws://[fd12::1]:80', undefined],
  ['ws://172.32.0.1', 'wss://'],
  ['ws://8.8.8.8', 'wss://'],
  ['ws://example.com', 'wss://'],
  ['ws://localhost.example.com', 'wss://'],
  ['http://127.0.0.1', 'wss://'],
  ['somewhere', '无效'],
  ['wss://relay.example.com/#x', '无效'],
  ['', '未配置'],
])('a token goes to %j only where no stranger reads it', (relayWs, obstacle) => {
  const found = findRelayObstacle({ ...device, relayWs });
  if (obstacle) expect(found).toContain(obstacle);
  else expect(found).toBeUndefined();
});

test('files lie at the host of the relay, and an id stays one part of the path', () => {
  expect(getFileAddress('wss://relay.example.com:8443/ws?x=1', 'a b?c')).toBe(
    'https://relay.example.com:8443/devloop/files/a%20b%3Fc',
  );
  expect(getFileAddress('ws://127.0.0.1:9000', '7')).toBe('http://127.0.0.1:9000/devloop/files/7');
});
