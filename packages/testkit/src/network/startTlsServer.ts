import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import type { RequestListener } from 'node:http';
import { createServer } from 'node:https';

export interface TlsServer {
  port: number;
  close(): Promise<void>;
}

/**
 * An HTTPS server on loopback whose certificate nobody has signed. That of "platforms" has the names of
 * chat platforms: a program believes it by `NODE_EXTRA_CA_CERTS`.
 */
export async function startTlsServer(
  answer: RequestListener,
  certificate: 'self-signed' | 'platforms' = 'self-signed',
): Promise<TlsServer> {
  const read = (name: string) => readFileSync(new URL(`fixtures/${name}`, import.meta.url));
  const key = read(`${certificate}.key.pem`);
  const server = createServer({ key, cert: read(`${certificate}.crt.pem`) }, answer);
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
