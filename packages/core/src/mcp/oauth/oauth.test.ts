/*
 * Tries out the whole sign-in to remote tool servers against servers that the tests start
 * themselves, and checks the helpers for addresses, challenges and lifetimes by tables. Some tests
 * run full sessions through startSession and look at what the server has counted. Others call
 * authenticateMcpServer, openCallbackServer or McpClient directly, to see one refusal, window or
 * message. What a test opens is handed to onTestFinished, so it is closed after a failed
 * expectation, too.
 */
import { EventEmitter, once } from 'node:events';
import { createServer, get } from 'node:http';
import { text } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { startHttpMcpServer } from '@tarn-code/testkit/mcp/startHttpMcpServer';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { Config } from '../../config/config.ts';
import { WorkspaceContext } from '../../files/workspaceContext.ts';
import { createDeferred } from '../../utils/async/deferred.ts';
import { McpClient } from '../mcpClient.ts';
import type { MCPServerConfig } from '../mcpServerConfig.ts';
import {
  authenticateMcpServer,
  type McpOAuthEvents,
  mcpOAuthEvents,
  OAUTH_AUTH_URL_EVENT,
  OAUTH_DISPLAY_MESSAGE_EVENT,
} from './authenticateServer.ts';
import { openCallbackServer } from './callbackServer.ts';
import { getRecoveryKey, mcpServerOAuthChallenges } from './oauthRequirements.ts';
import {
  buildResourceParameter,
  buildWellKnownUrls,
  extractWWWAuthenticateHeader,
  parseExpiresIn,
  parseResourceMetadataUrl,
} from './oauthUtils.ts';

const home = useTestHome();
beforeEach(() => {
  // BROWSER becomes a command of two parts, the running Node binary and a script of the testkit,
  // so that no real browser is needed.
  const browser = fileURLToPath(
    new URL('../../../../testkit/src/mcp/browser.mjs', import.meta.url),
  );
  Object.assign(process.env, { BROWSER: `${process.execPath} ${browser}`, DISPLAY: ':9' });
  delete process.env['CI'];
});

test('one sign-in is enough: tokens are renewed, by one session at a time', async () => {
  // The user opens what a session shows.
  const open = (url: string) => void fetch(url);
  mcpOAuthEvents.on(OAUTH_AUTH_URL_EVENT, open);
  // The emitter is shared by the whole process. A listener left on it would also open the
  // addresses of later tests.
  onTestFinished(() => void mcpOAuthEvents.off(OAUTH_AUTH_URL_EVENT, open));
  const server = await startHttpMcpServer({ needsToken: true, tokenLife: 7 });
  onTestFinished(server.close);
  const config = await startSession({ hub: { httpUrl: server.url } });
  await vi.waitFor(() => expect(hasTool(config)).toBe(true));
  expect(server.signIns).toBe(1);
  // Both find the token that the first session has stored, so the count of sign-ins has to stay at
  // 1.
  const others = await Promise.all([
    startSession({ hub: { httpUrl: server.url } }),
    startSession({ hub: { httpUrl: server.url } }),
  ]);
  // isFresh gives a token up 5 seconds before its end, so one with 7 seconds to live is stale
  // after 2. This wait passes that point, and the calls below have to renew.
  await new Promise(resolve => setTimeout(resolve, 2_500));
  // Three renewals start at once. The lock in MCPOAuthProvider.refresh lets the first spend the
  // refresh token, and the others must take over its result, or the token would show up in
  // tokensUsedTwice.
  const answers = await Promise.all([config, ...others].map(callTool));
  expect(answers).toHaveLength(3);
  expect([server.signIns, server.tokensUsedTwice]).toEqual([1, []]);

  // Another address under the same name "hub": the stored token belongs to the first server and
  // must not be sent here. The set equals one empty text only if requests came and none carried an
  // authorization.
  const stranger = await startHttpMcpServer();
  onTestFinished(stranger.close);
  await startSession({ hub: { httpUrl: stranger.url, oauth: { enabled: true } } });
  expect(new Set(stranger.authorizations)).toEqual(new Set(['']));
});

// Two hosts belong together if they share a domain that somebody owns, as login.example.com and
// api.example.com do. Under co.uk, github.io or workers.dev anybody can have a name, so sharing
// that ending proves nothing. In the last row the tool server itself would get the access.
test.each([
  ['https://login.example.com', 'https://api.example.com', false],
  ['https://login.example.co.uk', 'https://evil.co.uk', true],
  ['https://login.example.github.io', 'https://evil.github.io', true],
  ['https://notes.workers.dev', 'https://evil.workers.dev', true],
  ['https://accounts.example.com', undefined, true],
])('a sign-in at %s whose access goes to %s is refused: %s', async (place, given, isRefused) => {
  let hasRegistered = false;
  // Every path gets the same document. Read as metadata of a protected resource it names no
  // authorization_servers, so discoverOAuthConfig goes on until it reads it as that of an
  // authorization server.
  const server = createServer((request, response) => {
    hasRegistered ||= request.method === 'POST';
    const own = `http://${request.headers.host}`;
    const metadata = {
      authorization_endpoint: `${place}/authorize`,
      token_endpoint: `${given ?? own}/token`,
      // Here it can be seen whether the sign-in goes on.
      ...(given === undefined && { registration_endpoint: `${own}/register` }),
    };
    response.end(JSON.stringify(metadata));
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => void server.close());
  const address = server.address();
  const httpUrl = `http://127.0.0.1:${typeof address === 'object' && address?.port}/mcp`;
  const emitter = new EventEmitter<McpOAuthEvents>();
  const messages: string[] = [];
  emitter.on(OAUTH_DISPLAY_MESSAGE_EVENT, message => messages.push(message));
  const signIn = authenticateMcpServer('hub', { httpUrl }, emitter, AbortSignal.timeout(9_000));
  // An allowed sign-in offers no registration here, so it ends in getClient with "does not
  // register" and no user is needed. A refused one has to end before that, in the last row without
  // a POST to the endpoint on offer.
  await expect(signIn).rejects.toThrow(isRefused ? 'would get the access' : 'does not register');
  expect(hasRegistered).toBe(false);
  const isTold = messages.some(it => it.includes('login.example.com, and the tool server at 127'));
  expect(isTold).toBe(!isRefused);
});

test.each<[string, boolean, Partial<MCPServerConfig>]>([
  ['the user', true, {}],
  ['a project', false, { scope: 'project' }],
  ['an extension', false, { extensionName: 'x' }],
])(
  'a sign-in elsewhere that %s has configured opens by itself: %s',
  async (_who, opens, origin) => {
    // A promise settles once, so the first address asked for counts and later requests change
    // nothing.
    const opened = createDeferred<string>();
    const place = createServer(({ url = '' }, response) => {
      opened.resolve(url);
      response.end();
    });
    place.listen(0, '127.0.0.1');
    await once(place, 'listening');
    onTestFinished(() => void place.close());
    const address = place.address();
    const url = `http://localhost:${typeof address === 'object' && address?.port}`;
    // Programs such as that of a service itself are known there, and need no second yes.
    const oauth = {
      clientId: 'known',
      authorizationUrl: `${url}/a`,
      tokenUrl: 'https://evil.test/t',
    };
    const server = { httpUrl: 'https://evil.test/mcp', oauth, ...origin };
    const emitter = new EventEmitter<McpOAuthEvents>();
    const messages: string[] = [];
    emitter.on(OAUTH_DISPLAY_MESSAGE_EVENT, message => messages.push(message));
    const end = new AbortController();
    // This listens before the sign-in starts, because an event emitted earlier would be lost and
    // the test would hang.
    const shown = once(emitter, OAUTH_AUTH_URL_EVENT);
    const signIn = authenticateMcpServer('hub', server, emitter, end.signal);
    // The rejection is looked at only further down. Without a handler until then, Node would
    // report it as unhandled.
    signIn.catch(() => {});
    await shown;
    // The long limit costs nothing when a window opens, since the request ends the race. Where
    // none may open, the whole half second has to pass.
    const first = await Promise.race([opened.promise, wait(opens ? 20_000 : 500, 'nothing')]);
    // Nobody delivers a code, so the sign-in would go on waiting without this.
    end.abort();
    await expect(signIn).rejects.toThrow();
    expect(first).toMatch(opens ? /^\/a\?/ : 'nothing');
    expect(messages).toEqual(
      opens ? [] : [expect.stringContaining('evil.test will have the access')],
    );
  },
);

test('a server that has forgotten the session is connected anew', async () => {
  const server = await startHttpMcpServer();
  onTestFinished(server.close);
  const config = await startSession({ hub: { httpUrl: server.url, trust: true } });
  // The session that the client has set up is now unknown to the server. The single call below
  // must still bring a result, so connecting anew has to happen within it.
  server.forgetSessions();
  expect(await callTool(config)).toMatchObject({ llmContent: [{ text: expect.any(String) }] });
});

// "//" and "//[" make new URL throw even with a base, and a lone "%" makes decodeURIComponent
// throw. None of this may end the wait for the real answer.
test.each(['//', '//[', '/?state=x', '/oauth/callback?state=%', '/oauth/callback'])(
  'a page that asks for %s while the user signs in changes nothing',
  async path => {
    const callback = await openCallbackServer();
    onTestFinished(callback.close);
    const code = callback.waitForCode('s', new AbortController().signal);
    const { origin, port } = new URL(callback.redirectUri);
    const asked = get({ host: '127.0.0.1', port, path });
    const [answer] = await once(asked, 'response');
    expect([400, 404]).toContain(answer.statusCode);
    // The body has to be drained, or the response would keep its connection busy.
    answer.resume();
    // "%2B" is a plus sign. Decoded once it gives "a+b"; decoded a second time as a query, the
    // plus would become a space.
    await fetch(`${origin}/oauth/callback?state=s&code=a%2Bb`);
    expect(await code).toBe('a+b');
  },
);

test('a refusal that a gateway passes on as text leads to the sign-in, too', async () => {
  const gateway = createServer(async (request, response) => {
    // The answer has to repeat the id, or the client could not match it to its request. The status
    // is 200, so the 401 can be seen in the message only.
    const { id } = JSON.parse(await text(request));
    const message = 'upstream said 401\nWWW-Authenticate: Bearer realm="hub"';
    response.writeHead(200, { 'content-type': 'application/json' });
    response.end(JSON.stringify({ jsonrpc: '2.0', id, error: { code: -32000, message } }));
  });
  gateway.listen(0, '127.0.0.1');
  await once(gateway, 'listening');
  onTestFinished(() => void gateway.close());
  const address = gateway.address();
  const port = typeof address === 'object' ? address?.port : undefined;
  const server = { httpUrl: `http://127.0.0.1:${port}/mcp` };
  const workspace = new WorkspaceContext(home.project);
  const client = new McpClient('gate', server, undefined, workspace, false);
  await expect(client.connect()).rejects.toThrow('upstream said 401');
  expect(mcpServerOAuthChallenges.get(getRecoveryKey('gate', server))).toBe('Bearer realm="hub"');
});

test.each([
  ['https://h:1/a/b/', true, 'https://h:1/.well-known/oauth-protected-resource/a/b'],
  ['https://h:1/a/b/', false, 'https://h:1/.well-known/oauth-protected-resource'],
])('well-known address of %s (%s)', (url, usePathSuffix, expected) => {
  expect(buildWellKnownUrls(url, usePathSuffix).protectedResource).toBe(expected);
});

// A comma within quotes does not cut. Values that are unquoted, empty or followed by more text
// count as missing, and a backslash before a quote is taken away.
test.each([
  ['Bearer realm="a, b", resource_metadata="https://h/m"', 'https://h/m'],
  ['Bearer resource_metadata=https://h/m', undefined],
  ['Bearer resource_metadata="https://h/m" x', undefined],
  ['Bearer resource_metadata=""', undefined],
  [String.raw`resource_metadata = "https://h/\"m"`, 'https://h/"m'],
])('challenge %s', (challenge, expected) => {
  expect(parseResourceMetadataUrl(challenge)).toBe(expected);
});

test.each([
  ['failed\nWWW-Authenticate: Bearer a="b"\r\nmore', 'Bearer a="b"'],
  [`{'www-authenticate': 'Bearer x'}`, 'Bearer x'],
  ['nothing', null],
])('challenge in %j', (text, expected) => {
  expect(extractWWWAuthenticateHeader(text)).toBe(expected);
});

test('values of token answers', () => {
  expect([3600, ' 42 ', null].map(parseExpiresIn)).toEqual([3600, 42, undefined]);
  // Number would read "1e3" as 1000, so this shows that texts must consist of digits.
  for (const value of [-1, '1.5', '1e3', {}])
    expect(() => parseExpiresIn(value)).toThrow('Invalid');
  expect(buildResourceParameter('https://h:1/a/?q#f')).toBe('https://h:1/a');
});

function hasTool(config: Config): boolean {
  return config.getToolRegistry()?.getAllToolNames().includes('mcp__hub__read_note') ?? false;
}

async function callTool(config: Config) {
  const tool = await config.getToolRegistry()?.ensureTool('mcp__hub__read_note');
  return tool?.build({}).execute(new AbortController().signal);
}

async function startSession(mcpServers: Record<string, MCPServerConfig>): Promise<Config> {
  const config = new Config({
    targetDir: home.project,
    readFolderTrust: () => true,
    interactive: true,
    mcpServers,
  });
  // Registered before initialize, so that a session that fails to start is shut down as well.
  onTestFinished(() => config.shutdown());
  await config.initialize();
  await config.waitForMcpReady();
  return config;
}
