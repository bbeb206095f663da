import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Duplex } from 'node:stream';
import { startConnectProxy } from '../network/startConnectProxy.ts';
import { locateCertificate, startTlsServer } from '../network/startTlsServer.ts';
import { FEISHU_HOSTS, FeishuStandIn } from './feishuStandIn.ts';
import { GITHUB_API_HOST, GithubStandIn } from './githubStandIn.ts';
import { QQ_HOSTS, QQStandIn } from './qqStandIn.ts';
import { TelegramStandIn } from './telegramStandIn.ts';
import { WECOM_HOSTS, WeComStandIn } from './wecomStandIn.ts';
import { WEIXIN_HOSTS, WeixinStandIn } from './weixinStandIn.ts';

export interface Platforms {
  /** With it a program reaches the stand-ins under the real names of the platforms. */
  env: Record<'HTTPS_PROXY' | 'NO_PROXY' | 'NODE_EXTRA_CA_CERTS', string>;
  telegram: TelegramStandIn;
  /** Another bot. */
  secondTelegram: TelegramStandIn;
  feishu: FeishuStandIn;
  wecom: WeComStandIn;
  qq: QQStandIn;
  weixin: WeixinStandIn;
  github: GithubStandIn;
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
  const secondTelegram = new TelegramStandIn('4712:test-token-of-another-bot');
  const feishu = new FeishuStandIn();
  const wecom = new WeComStandIn();
  const qq = new QQStandIn();
  const weixin = new WeixinStandIn();
  const github = new GithubStandIn();
  const standIns = new Map<string, StandIn>([
    ['api.telegram.org', telegram],
    [GITHUB_API_HOST, github],
    ...FEISHU_HOSTS.map(host => [host, feishu] as const),
    ...WECOM_HOSTS.map(host => [host, wecom] as const),
    ...QQ_HOSTS.map(host => [host, qq] as const),
    ...WEIXIN_HOSTS.map(host => [host, weixin] as const),
  ]);
  // Both Telegram bots live under the same host, so only the token in the path tells them apart. A
  // path with an unknown token falls through to `telegram`, whose own check answers 401.
  const find = ({ url, headers }: IncomingMessage): StandIn | undefined =>
    url?.startsWith(`/bot${secondTelegram.token}/`)
      ? secondTelegram
      : standIns.get(headers.host ?? '');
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
  // Gives pairs such as `api.telegram.org:443` and the server's port; the port is the same for
  // every host.
  const ports = [...standIns.keys()].map(host => [`${host}:443`, tls.port]);
  const proxy = await startConnectProxy(Object.fromEntries(ports));
  return {
    env: {
      HTTPS_PROXY: proxy.url,
      NO_PROXY: '127.0.0.1,localhost',
      NODE_EXTRA_CA_CERTS: locateCertificate('platforms.crt.pem'),
    },
    telegram,
    secondTelegram,
    feishu,
    wecom,
    qq,
    weixin,
    github,
    async close() {
      feishu.close();
      wecom.close();
      qq.close();
      await proxy.close();
      await tls.close();
    },
  };
}
