import { BlockList, isIP } from 'node:net';
import type { BridgeConfig } from './config.ts';

/** Why the bridge has no relay, or nothing when it may connect. */
export function findRelayObstacle({
  relayWs,
  deviceId,
  deviceToken,
}: BridgeConfig): string | undefined {
  if (!relayWs || !deviceId || !deviceToken) {
    return '未配置 dev-loop relay：缺少地址、设备 id 或设备 token。请在 PeltoApp 中完成配对。';
  }
  // A socket can't be opened to an address with a fragment.
  if (!URL.canParse(relayWs) || relayWs.includes('#')) return `relay 地址无效: ${relayWs}`;
  const { protocol, hostname } = new URL(relayWs);
  if (protocol === 'wss:') return undefined;
  if (protocol !== 'ws:') return `relay 地址必须以 wss:// 开头: ${relayWs}`;
  if (isNearby(hostname)) return undefined;
  return `relay 地址 ${relayWs} 未加密，设备 token 会以明文发送。请改用 wss://；ws:// 只允许用于本机或局域网。`;
}

/** Where the relay's files lie: at the same host. */
export function getFileAddress(relayWs: string, buildId: string): string {
  const { protocol, host } = new URL(relayWs);
  const scheme = protocol === 'wss:' ? 'https' : 'http';
  return `${scheme}://${host}/devloop/files/${encodeURIComponent(buildId)}`;
}

function isNearby(hostname: string): boolean {
  const address = hostname.replace(/^\[|\]$/g, '');
  const version = isIP(address);
  if (version === 0) return address === 'localhost';
  return privateNetworks.check(address, version === 6 ? 'ipv6' : 'ipv4');
}

const privateNetworks = new BlockList();
for (const [network, prefix] of [
  ['127.0.0.0', 8],
  ['10.0.0.0', 8],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
  ['169.254.0.0', 16],
] as const) {
  privateNetworks.addSubnet(network, prefix, 'ipv4');
}
for (const [network, prefix] of [
  ['::1', 128],
  ['fc00::', 7],
  ['fe80::', 10],
] as const) {
  privateNetworks.addSubnet(network, prefix, 'ipv6');
}
