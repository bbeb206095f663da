import { createHash, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { text } from 'node:stream/consumers';
import { Server, WebStandardStreamableHTTPServerTransport } from '@modelcontextprotocol/server';
import { createStandInServer, type StandInBehaviour } from './standInServer.mjs';

export interface HttpMcpServerOptions extends StandInBehaviour {
  /** Refuses whoever has no token from here. */
  needsToken?: boolean;
  /** Seconds that a token lasts. */
  tokenLife?: number;
}

export interface HttpMcpServer {
  /** The address for tool calls. */
  url: string;
  /** Every `Authorization` header that arrived there, and an empty text for a request without. */
  authorizations: readonly string[];
  /** How often somebody has signed in on the page for it. */
  readonly signIns: number;
  /** Refresh tokens that somebody has tried to spend again: a real service would sign the user out. */
  tokensUsedTwice: readonly string[];
  /** Knows none of the sessions any more, as after a restart. */
  forgetSessions(): void;
  close(): Promise<void>;
}

/** A remote tool server with its own sign-in: registration, a page that agrees at once, short tokens. */
export async function startHttpMcpServer({
  needsToken = false,
  tokenLife = 3600,
  ...behaviour
}: HttpMcpServerOptions = {}): Promise<HttpMcpServer> {
  const sessions = new Map<string, WebStandardStreamableHTTPServerTransport>();
  const authorizations: string[] = [];
  const tokensUsedTwice: string[] = [];
  // Token to the time it ends, in milliseconds.
  const accessTokens = new Map<string, number>();
  const refreshTokens = new Set<string>();
  const spentTokens = new Set<string>();
  /** Of each code that was given out, what its owner has to prove. */
  const codes = new Map<string, string>();
  let signIns = 0;

  function issueTokens() {
    const accessToken = `access-${randomUUID()}`;
    const refreshToken = `refresh-${randomUUID()}`;
    // `tokenLife` is in seconds: 2 gives a token that ends 2000 ms from now, and 0 one that has
    // ended at once.
    accessTokens.set(accessToken, Date.now() + tokenLife * 1000);
    refreshTokens.add(refreshToken);
    return {
      access_token: accessToken,
      refresh_token: refreshToken,
      token_type: 'Bearer',
      expires_in: tokenLife,
    };
  }

  function isKnown(authorization: string): boolean {
    // An unknown token or a missing header counts as ended at time 0, so one comparison covers
    // these and the expired ones.
    return (accessTokens.get(authorization.replace(/^Bearer /, '')) ?? 0) > Date.now();
  }

  // The handlers read `origin` when a request comes, by which time the port is known and it has
  // been set.
  const pages: Record<string, (url: URL, body: string, response: ServerResponse) => void> = {
    '/.well-known/oauth-protected-resource/mcp': (_url, _body, response) =>
      send(response, 200, { resource: `${origin}/mcp`, authorization_servers: [origin] }),
    '/.well-known/oauth-authorization-server': (_url, _body, response) =>
      send(response, 200, {
        issuer: origin,
        authorization_endpoint: `${origin}/authorize`,
        token_endpoint: `${origin}/token`,
        registration_endpoint: `${origin}/register`,
      }),
    '/register': (_url, body, response) =>
      send(response, 201, { ...JSON.parse(body), client_id: `client-${randomUUID()}` }),
    '/authorize': ({ searchParams }, _body, response) => {
      signIns += 1;
      const code = randomUUID();
      // Keeps the challenge with the code, so that `/token` can ask for the verifier it was made
      // from.
      codes.set(code, searchParams.get('code_challenge') ?? '');
      const target = new URL(searchParams.get('redirect_uri') ?? '');
      target.searchParams.set('code', code);
      target.searchParams.set('state', searchParams.get('state') ?? '');
      response.writeHead(302, { location: target.href }).end();
    },
    '/token': (_url, body, response) => {
      const given = new URLSearchParams(body);
      const refreshToken = given.get('refresh_token');
      if (refreshToken) {
        // Must come before the deletion: a spent token is noted and then refused, as it has left
        // `refreshTokens`, while one that was never issued is just refused.
        if (spentTokens.has(refreshToken)) tokensUsedTwice.push(refreshToken);
        if (!refreshTokens.delete(refreshToken)) {
          return send(response, 400, { error: 'invalid_grant' });
        }
        spentTokens.add(refreshToken);
        return send(response, 200, issueTokens());
      }
      // The challenge of PKCE is the SHA-256 of the verifier in base64url, so hashing the verifier
      // must give what `/authorize` was sent. An unknown code has no challenge and fails as well.
      const proof = createHash('sha256')
        .update(given.get('code_verifier') ?? '')
        .digest('base64url');
      const code = given.get('code') ?? '';
      if (codes.get(code) !== proof) return send(response, 400, { error: 'invalid_grant' });
      // A code works once; after a wrong verifier it stays valid.
      codes.delete(code);
      send(response, 200, issueTokens());
    },
  };

  const server = createServer(async (request, response) => {
    const url = new URL(request.url ?? '/', origin);
    const body = await text(request);
    const page = pages[url.pathname];
    if (page) return page(url, body, response);
    if (url.pathname !== '/mcp') return send(response, 404, {});
    const { authorization = '' } = request.headers;
    // Noted before the check, so that refused requests are listed too.
    authorizations.push(authorization);
    if (needsToken && !isKnown(authorization)) {
      const metadata = `${origin}/.well-known/oauth-protected-resource/mcp`;
      // Tells the client where to read which service gives out tokens, the start of its way to
      // sign in.
      response.setHeader('www-authenticate', `Bearer resource_metadata="${metadata}"`);
      return send(response, 401, { error: 'invalid_token' });
    }
    await serve(request, response, url, body);
  });

  async function serve(
    request: IncomingMessage,
    response: ServerResponse,
    url: URL,
    body: string,
  ): Promise<void> {
    const id = request.headers['mcp-session-id'];
    // Without a session id a new session is opened. An id that is not in the map, as after
    // `forgetSessions`, gets 404, the sign for a client to initialize again.
    const transport = id === undefined ? await openSession() : sessions.get(String(id));
    if (!transport) return send(response, 404, { error: 'Session not found' });
    // The transport speaks the web's `Request` and `Response`, so Node's are translated both ways.
    // An empty body is left out, because a GET `Request` must not have one.
    const answer = await transport.handleRequest(
      new Request(url, {
        method: request.method ?? 'GET',
        headers: Object.entries(request.headers).map(([name, value]) => [name, String(value)]),
        ...(body ? { body } : {}),
      }),
    );
    response.writeHead(answer.status, Object.fromEntries(answer.headers));
    // Sends the headers before the first chunk, so that a client sees a stream open even while it
    // is silent.
    response.flushHeaders();
    for await (const chunk of answer.body ?? []) response.write(chunk);
    response.end();
  }

  async function openSession(): Promise<WebStandardStreamableHTTPServerTransport> {
    const transport = new WebStandardStreamableHTTPServerTransport({
      sessionIdGenerator: randomUUID,
      // The id exists only once the client has initialized, so the transport enters the map then
      // and not when it is made.
      onsessioninitialized: id => void sessions.set(id, transport),
    });
    await createStandInServer(behaviour, Server).connect(transport);
    return transport;
  }

  // Port 0 lets the system choose a free one, which is read back below for the addresses.
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const address = server.address();
  const origin = `http://127.0.0.1:${typeof address === 'object' ? address?.port : 0}`;
  return {
    url: `${origin}/mcp`,
    authorizations,
    // A getter, because a plain property would keep the number from the start; the arrays are
    // shared and grow by themselves.
    get signIns() {
      return signIns;
    },
    tokensUsedTwice,
    forgetSessions: () => sessions.clear(),
    close: async () => {
      // Open streams would otherwise hold back the `close` event that is awaited below.
      server.closeAllConnections();
      server.close();
      await once(server, 'close');
    },
  };
}

function send(response: ServerResponse, status: number, body: object): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));
}
