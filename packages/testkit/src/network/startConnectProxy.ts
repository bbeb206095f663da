import { once } from 'node:events';
import { createServer } from 'node:http';
import { connect } from 'node:net';

export interface ConnectProxy {
  url: string;
  /** What each tunnel was opened to, as `host:port`. */
  tunnels: readonly string[];
  /** The credentials of each tunnel, as `user:password`. */
  credentials: readonly string[];
  close(): Promise<void>;
}

/**
 * A proxy on loopback that notes its tunnels. Whatever host a client asks for, it reaches the port on
 * this machine: so a local server can stand in for any host of the internet, or one for each `host:port`.
 */
export async function startConnectProxy(
  targetPort: number | Readonly<Record<string, number>>,
): Promise<ConnectProxy> {
  const tunnels: string[] = [];
  const credentials: string[] = [];
  const server = createServer((_, response) => response.writeHead(405).end());
  server.on('connect', (request, client) => {
    tunnels.push(request.url ?? '');
    const token = request.headers['proxy-authorization']?.replace(/^Basic /, '');
    if (token) credentials.push(Buffer.from(token, 'base64').toString());
    const port = typeof targetPort === 'number' ? targetPort : targetPort[request.url ?? ''];
    if (port === undefined) return void client.end('HTTP/1.1 502 Bad Gateway\r\n\r\n');
    const target = connect(port, '127.0.0.1', () => {
      client.write('HTTP/1.1 200 Connection established\r\n\r\n');
      client.pipe(target).pipe(client);
    });
    target.on('error', () => client.destroy());
    client.on('error', () => target.destroy());
    client.on('close', () => target.destroy());
    closers.push(() => client.destroy());
  });
  const closers: Array<() => void> = [];
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const address = server.address();
  if (address === null || typeof address === 'string') throw new Error('The proxy has no port.');
  return {
    url: `http://127.0.0.1:${address.port}`,
    tunnels,
    credentials,
    async close() {
      for (const end of closers) end();
      server.closeAllConnections();
      server.close();
      await once(server, 'close');
    },
  };
}
