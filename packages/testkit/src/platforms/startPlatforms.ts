import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Duplex } from 'node:stream';
import { startConnectProxy } from '../network/startConnectProxy.ts';
import { locateCertificate, startTlsServer } from '../network/startTlsServer.ts';
import { FEISHU_HOSTS, FeishuStandIn } from './feishuStandIn.ts';
import { TelegramStandIn } from './telegramStandIn.ts';
import { WECOM_HOSTS, WeComStandIn } from './wecomStandIn.ts';

export interface Platforms {
  /** With it a program reaches the stand-ins under the real names of the platforms. */
  env: Record<'HTTPS_PROXY' | 'NO_PROXY' | 'NODE_EXTRA_CA_CERTS', string>;
  telegram: TelegramStandIn;
  feishu: FeishuStandIn;
  wecom: WeComStandIn;
  close(): Promise<void>;
}

interface StandIn {
  answer(request: IncomingMessage, response: ServerResponse): Promise<void>;
  /** To a WebSocket. */
  upgrade?(request: IncomingMessage, stream: Duplex, head: Buffer): void;
}

/** Chat platforms on loopback. */
export async function startPlatforms(): Promise<Platforms> {
  const telegram = new TelegramStandIn();
  const feishu = new FeishuStandIn();
  const wecom = new WeComStandIn();
  const standIns = new Map<string, StandIn>([
    ['api.telegram.org', telegram],
    ...FEISHU_HOSTS.map(host => [host, feishu] as const),
    ...WECOM_HOSTS.map(host => [host, wecom] as const),
  ]);
  const find = ({ headers }: IncomingMessage) => standIns.get(headers.host ?? '');
  const tls = await startTlsServer((request, response) => {
    const standIn = find(request);
    if (standIn) void standIn.answer(request, response);
    else response.writeHead(404).end();
  }, 'platforms');
  tls.server.on('upgrade', (request, stream, head) => {
    const standIn = find(request);
    if (standIn?.upgrade) standIn.upgrade(request, stream, head);
    else stream.destroy();
  });
  const ports = [...standIns.keys()].map(host => [`${host}:443`, tls.port]);
  const proxy = await startConnectProxy(Object.fromEntries(ports));
  return {
    env: {
      HTTPS_PROXY: proxy.url,
      NO_PROXY: '127.0.0.1,localhost',
      NODE_EXTRA_CA_CERTS: locateCertificate('platforms.crt.pem'),
    },
    telegram,
    feishu,
    wecom,
    async close() {
      feishu.close();
      wecom.close();
      await proxy.close();
      await tls.close();
    },
  };
}
