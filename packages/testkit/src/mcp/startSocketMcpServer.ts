import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import { text } from 'node:stream/consumers';
import { type JSONRPCMessage, Server, type Transport } from '@modelcontextprotocol/server';
import { WebSocketServer } from 'ws';
import { createStandInServer, type StandInBehaviour } from './standInServer.mjs';

export interface SocketMcpServer {
  /** Over server-sent events, the older way over HTTP. */
  sseUrl: string;
  webSocketUrl: string;
  /** The `x-key` header of each connection. */
  keys: readonly string[];
  /** Drops every WebSocket, as a network does. */
  drop(): void;
  close(): Promise<void>;
}

/** One tool server, reached in two ways that need a connection that stays open. */
export async function startSocketMcpServer(
  behaviour: StandInBehaviour = {},
): Promise<SocketMcpServer> {
  const keys: string[] = [];
  const streams: Connection[] = [];
  const server = createServer(async (request, response) => {
    const url = new URL(request.url ?? '/', 'http://localhost');
    if (request.method === 'POST') {
      // The number is the stream's place in the array, so streams are never removed, or later
      // numbers would point to the wrong one.
      const stream = streams[Number(url.searchParams.get('stream'))];
      // The POST gets just 202; the answer to its message travels over the event stream.
      stream?.onmessage?.(JSON.parse(await text(request)));
      response.writeHead(202).end();
      return;
    }
    keys.push(String(request.headers['x-key']));
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    // Tells the client where to post. The length is the index that the `push` below fills, 0 for
    // the first stream, and no `await` may come between them.
    sendEvent(response, 'endpoint', `/post?stream=${streams.length}`);
    const stream = new Connection(data => sendEvent(response, 'message', data));
    streams.push(stream);
    await createStandInServer(behaviour, Server).connect(stream);
  });
  const sockets = new WebSocketServer({
    server,
    handleProtocols: offered => (offered.has('mcp') ? 'mcp' : false),
  });
  sockets.on('connection', (socket, request) => {
    keys.push(String(request.headers['x-key']));
    const connection = new Connection(data => socket.send(data));
    socket.on('message', data => connection.onmessage?.(JSON.parse(String(data))));
    void createStandInServer(behaviour, Server).connect(connection);
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const address = server.address();
  const host = `127.0.0.1:${typeof address === 'object' ? address?.port : 0}`;
  const drop = () => {
    // Cuts the connection without a closing handshake; event streams stay open.
    for (const socket of sockets.clients) socket.terminate();
  };
  return {
    sseUrl: `http://${host}/sse`,
    webSocketUrl: `ws://${host}`,
    keys,
    drop,
    close: async () => {
      // WebSockets have left the HTTP server's care after their upgrade, so `closeAllConnections`
      // misses them, and they would hold back `close`.
      drop();
      server.closeAllConnections();
      server.close();
      await once(server, 'close');
    },
  };
}

class Connection implements Transport {
  onmessage?: (message: JSONRPCMessage) => void;
  private readonly write: (data: string) => void;

  constructor(write: (data: string) => void) {
    this.write = write;
  }

  /**
   * Nothing to open: the connection already stands when this object is made.
   */
  async start(): Promise<void> {}

  async send(message: JSONRPCMessage): Promise<void> {
    this.write(JSON.stringify(message));
  }

  async close(): Promise<void> {}
}

function sendEvent(response: ServerResponse, name: string, data: string): void {
  // The empty line ends the event. JSON text has no raw line breaks, so a message fits in one
  // `data` line.
  response.write(`event: ${name}\ndata: ${data}\n\n`);
}
