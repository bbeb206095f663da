import { startConnectProxy } from '../network/startConnectProxy.ts';
import { locateCertificate, startTlsServer } from '../network/startTlsServer.ts';
import { TelegramStandIn } from './telegramStandIn.ts';

export interface Platforms {
  /** With it a program reaches the stand-ins under the real names of the platforms. */
  env: Record<'HTTPS_PROXY' | 'NO_PROXY' | 'NODE_EXTRA_CA_CERTS', string>;
  telegram: TelegramStandIn;
  /** Another bot. */
  secondTelegram: TelegramStandIn;
  close(): Promise<void>;
}

/** Chat platforms on loopback. */
export async function startPlatforms(): Promise<Platforms> {
  const telegram = new TelegramStandIn();
  const secondTelegram = new TelegramStandIn('4712:test-token-of-another-bot');
  const server = await startTlsServer((request, response) => {
    const isSecond = request.url?.startsWith(`/bot${secondTelegram.token}/`);
    const bot = isSecond ? secondTelegram : telegram;
    if (request.headers.host === 'api.telegram.org') void bot.answer(request, response);
    else response.writeHead(404).end();
  }, 'platforms');
  const proxy = await startConnectProxy({ 'api.telegram.org:443': server.port });
  return {
    env: {
      HTTPS_PROXY: proxy.url,
      NO_PROXY: '127.0.0.1,localhost',
      NODE_EXTRA_CA_CERTS: locateCertificate('platforms.crt.pem'),
    },
    telegram,
    secondTelegram,
    async close() {
      await proxy.close();
      await server.close();
    },
  };
}
