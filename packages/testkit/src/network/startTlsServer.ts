import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import type { RequestListener } from 'node:http';
import { createServer, type Server } from 'node:https';
import { join } from 'node:path';
import { projectFolder } from '../projectFolder.ts';

export interface TlsServer {
  port: number;
  /** For what is more than requests, such as WebSockets. */
  server: Server;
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
  const key = readFileSync(locateCertificate(`${certificate}.key.pem`));
  const cert = readFileSync(locateCertificate(`${certificate}.crt.pem`));
  const server = createServer({ key, cert }, answer);
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const address = server.address();
  if (address === null || typeof address === 'string') throw new Error('The server has no port.');
  return {
    port: address.port,
    server,
    async close() {
      server.closeAllConnections();
      server.close();
      await once(server, 'close');
    },
  };
}

export function locateCertificate(name: string): string {
  return join(projectFolder, 'packages/testkit/src/network/fixtures', name);
}
