import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import type { RequestListener } from 'node:http';
import { createServer } from 'node:https';

export interface TlsServer {
  port: number;
  close(): Promise<void>;
}

/** An HTTPS server on loopback whose certificate nobody has signed. */
export async function startTlsServer(answer: RequestListener): Promise<TlsServer> {
  const read = (name: string) => readFileSync(new URL(`fixtures/${name}`, import.meta.url));
  const key = read('self-signed.key.pem');
  const server = createServer({ key, cert: read('self-signed.crt.pem') }, answer);
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const address = server.address();
  if (address === null || typeof address === 'string') throw new Error('The server has no port.');
  return {
    port: address.port,
    async close() {
      server.closeAllConnections();
      server.close();
      await once(server, 'close');
    },
  };
}
