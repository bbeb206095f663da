/*
 * Opens real WebSockets against servers on this machine: one that greets and echoes, one that
 * refuses and one that never answers. Together they cover the way to the host, the moment of the
 * first message, the wording of errors and the abort before and after the opening.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { startConnectProxy } from '@tarn-code/testkit/network/startConnectProxy';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { WebSocketServer } from 'ws';
import { answerWith } from './boundedFetch.ts';
import { openWebSocket } from './openWebSocket.ts';

beforeEach(() => {
  // For `ws:` addresses the HTTPS variables are never read, so these four are enough.
  for (const name of ['HTTP_PROXY', 'http_proxy', 'NO_PROXY', 'no_proxy']) vi.stubEnv(name, '');
});
afterEach(() => void vi.unstubAllEnvs());

async function startEcho(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1');
  const sockets = new WebSocketServer({ server });
  sockets.on('connection', (socket, request) => {
    // Sent as soon as the connection stands, so it may arrive along with the handshake. The key in
    // it shows that the caller's headers were passed on.
    socket.send(`hello ${request.headers['x-key']}`);
    socket.on('message', data => socket.send(String(data)));
  });
  await once(server, 'listening');
  onTestFinished(() => {
    // An open WebSocket would keep the server from closing.
    for (const socket of sockets.clients) socket.terminate();
    server.close();
  });
  return (server.address() as AddressInfo).port;
}

test('hears what the server says at once, by the proxy or by a look-up of its own', async () => {
  const port = await startEcho();
  const proxy = await startConnectProxy(port);
  onTestFinished(proxy.close);
  const hear = async (options: object) => {
    const headers = { 'x-key': 'k' };
    // Names under `.invalid` don't resolve, so only the given look-up or the proxy can lead to the
    // server.
    const socket = await openWebSocket(`ws://echo.invalid:${port}`, { headers, ...options });
    // The listener comes a moment late on purpose. The greeting would be lost if the socket
    // weren't paused until the next `setImmediate`.
    await new Promise(resolve => queueMicrotask(() => resolve(undefined)));
    const [data] = await once(socket, 'message');
    socket.close();
    await once(socket, 'close');
    return String(data);
  };
  const lookup = answerWith([{ address: '127.0.0.1', family: 4 }]);
  expect(await hear({ lookup })).toBe('hello k');
  expect(proxy.tunnels).toEqual([]);
  // From here on an agent for the proxy is used, and the name reaches the proxy unresolved, as the
  // recorded tunnel shows.
  vi.stubEnv('HTTP_PROXY', proxy.url);
  expect(await hear({})).toBe('hello k');
  expect(proxy.tunnels).toEqual([`echo.invalid:${port}`]);
});

test('a refusal names the host alone; an abort ends the connecting and the connection', async () => {
  const server = createServer((_request, response) => response.writeHead(401).end());
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  // The path stands for a secret: the message may hold host and port, but not `/bot-token`.
  const refused = await openWebSocket(`ws://127.0.0.1:${port}/bot-token`).catch(error => error);
  expect(String(refused)).toBe(`NetworkError: The request to 127.0.0.1:${port} failed`);
  expect(String(refused.cause)).toBe('Error: Unexpected server response: 401');

  // Takes the upgrade and leaves it unanswered, so the opening stays pending until the abort.
  const silent = createServer().on('upgrade', () => {});
  silent.listen(0, '127.0.0.1');
  await once(silent, 'listening');
  const silentUrl = `ws://127.0.0.1:${(silent.address() as AddressInfo).port}`;
  const reason = new Error('enough');
  const controller = new AbortController();
  const opening = openWebSocket(silentUrl, { signal: controller.signal });
  // Aborts only once the handshake has arrived, so the connecting is really under way. The caller
  // then gets the signal's own reason, not a `NetworkError`.
  silent.once('upgrade', () => controller.abort(reason));
  await expect(opening).rejects.toBe(reason);
  silent.closeAllConnections();
  silent.close();

  const later = new AbortController();
  const socket = await openWebSocket(`ws://127.0.0.1:${await startEcho()}`, {
    signal: later.signal,
  });
  // The abort listener stays until `close`, so the signal still ends a connection that was opened
  // long before.
  later.abort();
  await once(socket, 'close');
});
