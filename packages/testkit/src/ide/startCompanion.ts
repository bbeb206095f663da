/*
 * Runs an HTTP server on loopback that speaks MCP, and announces it by a connection file with port
 * and token. Tool calls of a client fill or empty a map of diffs; a test waits on that map, or
 * sends notifications the other way. Both sides share the state of one `startCompanion` call, and
 * requests report their changes through `changes`, which wakes the waiting methods. Wait for
 * `connected` before `settle` or `sendContext`: notifications travel on the stream that the client
 * opens with a GET.
 */
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { chmodSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { Server, WebStandardStreamableHTTPServerTransport } from '@modelcontextprotocol/server';
import { Changes } from '../conditions/changes.ts';

export interface CompanionOptions {
  /** The folder of the connection files, such as `~/.tarn/ide`. */
  folder: string;
  /** What the editor has open. */
  workspace: string;
}

export interface Companion {
  port: number;
  /** The changes that the editor shows now: path to text. */
  diffs: ReadonlyMap<string, string>;
  /** Waits until a change of the file is shown, and gives its text. */
  waitForDiff(filePath: string): Promise<string>;
  waitForNoDiff(filePath: string): Promise<void>;
  /** As if the user had decided in the editor. */
  settle(filePath: string, status: 'accepted' | 'rejected', content?: string): Promise<void>;
  /** Done when it has been taken in. */
  sendContext(workspaceState: CompanionContext): Promise<void>;
  /** Resolves once somebody has connected. */
  connected(): Promise<void>;
  close(): Promise<void>;
}

export interface CompanionContext {
  openFiles?: unknown[];
  isTrusted?: boolean;
}

/** Stands in for the companion of an editor: an MCP server over HTTP that keeps what it is to show. */
export async function startCompanion({ folder, workspace }: CompanionOptions): Promise<Companion> {
  const token = randomUUID();
  const changes = new Changes();
  const diffs = new Map<string, string>();
  const sessions = new Map<string, WebStandardStreamableHTTPServerTransport>();
  // Belongs to the newest session; notifications and pings go only there.
  let mcp: Server | undefined;
  let isListened = false;

  const http = createServer(async (request, response) => {
    if (request.headers.authorization !== `Bearer ${token}`) {
      response.writeHead(401).end();
      return;
    }
    await serve(request, response);
  });

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const body = await text(request);
    const id = request.headers['mcp-session-id'];
    // A request without an id opens a session. An id that is not in the map gets 404, which tells
    // an MCP client to begin a new one.
    const transport = id === undefined ? await openSession() : sessions.get(String(id));
    if (!transport) {
      response.writeHead(404).end();
      return;
    }
    // The transport takes web requests, so the one from Node.js is translated. An empty body is
    // left out, because a `Request` with the method GET throws if it has one.
    const answer = await transport.handleRequest(
      new Request(`http://127.0.0.1${request.url}`, {
        method: request.method ?? 'GET',
        headers: Object.entries(request.headers).map(([name, value]) => [name, String(value)]),
        ...(body ? { body } : {}),
      }),
    );
    response.writeHead(answer.status, Object.fromEntries(answer.headers));
    // Node.js holds the headers back until the first piece of the body. An event stream may stay
    // silent for long, and the client would not learn that it is open.
    response.flushHeaders();
    // From then on it can say something unasked.
    if (request.method === 'GET' && answer.ok) isListened = true;
    // Must come before the loop, which for an event stream lasts as long as the stream does.
    changes.changed();
    for await (const chunk of answer.body ?? []) response.write(chunk);
    response.end();
  }

  async function openSession(): Promise<WebStandardStreamableHTTPServerTransport> {
    const transport = new WebStandardStreamableHTTPServerTransport({
      sessionIdGenerator: randomUUID,
      // The id exists only once the transport has handled the initialize request, so the session
      // can't be entered when the transport is made.
      onsessioninitialized: id => void sessions.set(id, transport),
    });
    // Each session has a server of its own, tied to its transport, while the diffs are common to
    // all.
    mcp = createMcpServer();
    await mcp.connect(transport);
    return transport;
  }

  function createMcpServer(): Server {
    const server = new Server(
      { name: 'companion', version: '1.0.0' },
      { capabilities: { tools: {} } },
    );
    const inputSchema = { type: 'object' } as const;
    server.setRequestHandler('tools/list', () => ({
      tools: ['openDiff', 'closeDiff'].map(name => ({ name, inputSchema })),
    }));
    server.setRequestHandler('tools/call', ({ params: { name, arguments: args = {} } }) => {
      const filePath = String(args['filePath']);
      // Read before the map changes: `closeDiff` answers with the text that was shown until now,
      // `openDiff` with the one it replaces. If 'x' is shown, a first `closeDiff` gives 'x' and a
      // second one an empty text.
      const shown = diffs.get(filePath) ?? '';
      if (name === 'openDiff') diffs.set(filePath, String(args['newContent']));
      else diffs.delete(filePath);
      changes.changed();
      return { content: [{ type: 'text', text: shown }] };
    });
    return server;
  }

  http.listen(0, '127.0.0.1');
  // The system picks the port, and the connection file is named after it, so the file can be
  // written only from here on.
  await once(http, 'listening');
  const address = http.address();
  const port = typeof address === 'object' ? (address?.port ?? 0) : 0;
  const file = join(folder, `${port}.json`);
  mkdirSync(folder, { recursive: true });
  writeFileSync(
    file,
    JSON.stringify({ port, workspacePath: workspace, authToken: token, ...OWNER }),
  );
  chmodSync(file, 0o600);

  const notify = async (method: string, params: Record<string, unknown>) => {
    await mcp?.notification({ method, params });
  };
  const describe = () => `The editor shows: ${JSON.stringify([...diffs])}`;
  return {
    port,
    diffs,
    waitForDiff: filePath => changes.until(() => diffs.get(filePath), { describe }),
    waitForNoDiff: async filePath => {
      await changes.until(() => !diffs.has(filePath), { describe });
    },
    // The default for `content` is worked out before the body runs, so it still finds the text
    // that the next line deletes.
    async settle(filePath, status, content = diffs.get(filePath)) {
      diffs.delete(filePath);
      await notify('ide/diffSettled', { filePath, status, content });
    },
    async sendContext(workspaceState) {
      await notify('ide/contextUpdate', { workspaceState });
      // Messages are read in their order.
      await mcp?.ping();
    },
    connected: async () => {
      await changes.until(() => isListened, { describe: () => 'Nobody has connected.' });
    },
    async close() {
      rmSync(file, { force: true });
      // Open event streams would otherwise keep the server from closing, and the wait below would
      // not end.
      http.closeAllConnections();
      http.close();
      await once(http, 'close');
    },
  };
}

const OWNER = { ppid: process.pid, ideInfo: { name: 'testedit', displayName: 'Test Editor' } };
