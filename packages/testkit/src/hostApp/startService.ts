import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';

export interface ServiceRequest {
  method: string;
  /** Without the query. */
  path: string;
  query: Record<string, string>;
  headers: Record<string, string | string[] | undefined>;
  body: string;
}

/** What a route answers: JSON of an object, or a text or bytes as they are. */
export interface ServiceAnswer {
  status?: number;
  body?: object | string;
  /** The request is read, and nothing comes back. */
  isSilent?: boolean;
  /** Does not say beforehand how long the answer is. */
  isChunked?: boolean;
  /** Sends so many bytes and then breaks the connection. */
  breakAfter?: number;
}

export interface Service {
  url: string;
  port: number;
  server: Server;
  requests: ServiceRequest[];
  /** By path. Tests change them while the service runs. */
  answers: Record<string, ServiceAnswer>;
  close(): Promise<void>;
}

/** An HTTP service on loopback that answers by a table. */
export async function startService(
  answers: Record<string, ServiceAnswer> = {},
  port = 0,
): Promise<Service> {
  const requests: ServiceRequest[] = [];
  const server = createServer(async (incoming, response) => {
    const { pathname, searchParams } = new URL(incoming.url ?? '', 'http://host');
    requests.push({
      method: incoming.method ?? '',
      path: pathname,
      query: Object.fromEntries(searchParams),
      headers: incoming.headers,
      body: await text(incoming),
    });
    const answer: ServiceAnswer = answers[pathname] ?? {
      status: 404,
      body: { error: 'unknown_route' },
    };
    if (answer.isSilent) return;
    const { body = {}, status = 200 } = answer;
    const isRaw = typeof body === 'string' || Buffer.isBuffer(body);
    const bytes = Buffer.from(isRaw ? body : JSON.stringify(body));
    if (answer.isChunked) {
      // Left alone, Node.js does as the client asks and closes the connection.
      response.shouldKeepAlive = true;
      response.writeHead(status, { 'Transfer-Encoding': 'chunked', Connection: 'keep-alive' });
      response.write(bytes.subarray(0, 100));
      response.end(bytes.subarray(100));
      return;
    }
    response.writeHead(status, { 'Content-Length': bytes.length });
    if (answer.breakAfter === undefined) return response.end(bytes);
    response.write(bytes.subarray(0, answer.breakAfter), () => incoming.socket.destroy());
  });
  server.listen(port, '127.0.0.1');
  await once(server, 'listening');
  const address = server.address() as AddressInfo;
  return {
    url: `http://127.0.0.1:${address.port}`,
    port: address.port,
    server,
    requests,
    answers,
    close: async () => {
      server.closeAllConnections();
      await new Promise(resolve => server.close(resolve));
    },
  };
}
