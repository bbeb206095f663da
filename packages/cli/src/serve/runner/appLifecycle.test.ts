/*
 * Checks the lifecycle controller against real HTTP servers on a loopback port chosen by the
 * system. The tests bind a server before it listens, then steer startup, requests and draining to
 * see when boots are admitted and how closing ends.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import { connect } from 'node:net';
import { createDeferred } from '@tarn-code/core/utils/async/deferred';
import { expect, test } from 'vitest';
import { ServeAppLifecycleController } from './appLifecycle.ts';

/**
 * Matched by code, so the tests don't depend on the wording of the message.
 */
const unavailable = { code: 'conversation_runtime_unavailable' };

test('boots may begin once the listener and the start are ready, one at a time', async () => {
  const lifecycle = new ServeAppLifecycleController();
  await expect(lifecycle.awaitBootAdmission()).rejects.toMatchObject(unavailable);
  const server = createServer();
  const startup = createDeferred<void>();
  lifecycle.bindServer(server, { startupReady: startup.promise });
  expect(() => lifecycle.bindServer(createServer())).toThrow(/bind one server/);
  let isAdmitted = false;
  const admission = lifecycle.awaitBootAdmission().then(() => void (isAdmitted = true));
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  // Listening alone is not enough: the startup promise is still pending.
  expect(isAdmitted).toBe(false);
  startup.resolve();
  await admission;

  let boots = 0;
  const boot = async () => ++boots;
  const [first, second] = [lifecycle.beginBoot(boot), lifecycle.beginBoot(boot)];
  // The starter runs in a later microtask, so the second call finds the first boot pending and
  // gets the same promise. The counter therefore reaches 1, not 2.
  expect(first).toBe(second);
  expect(await first).toBe(1);
  // The finished boot has been forgotten by now, so the starter runs again.
  expect(await lifecycle.beginBoot(boot)).toBe(2);
  await lifecycle.close();
  await expect(lifecycle.beginBoot(boot)).rejects.toMatchObject(unavailable);
});

test('a failed start ends the wait with its reason', async () => {
  const lifecycle = new ServeAppLifecycleController();
  const startup = createDeferred<void>();
  lifecycle.bindServer(createServer(), { startupReady: startup.promise });
  // The wait has to begin before the controller is sealed; a later call would be refused at once,
  // without the cause.
  const admission = lifecycle.awaitBootAdmission();
  startup.reject(new Error('no agent'));
  await expect(admission).rejects.toMatchObject({ ...unavailable, cause: { message: 'no agent' } });
  await lifecycle.close();
});

test('a connection that stays open is closed by force, and every failure is told', async () => {
  const lifecycle = new ServeAppLifecycleController();
  // Never answers, so the connection stays busy and closing idle connections does not end it.
  const server = createServer(() => {});
  const drainHost = () => Promise.reject(new Error('an agent runs on'));
  lifecycle.bindServer(server, { drainHost });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const address = server.address();
  const socket = connect(typeof address === 'object' && address ? address.port : 0, '127.0.0.1');
  socket.write('GET / HTTP/1.1\r\nHost: x\r\n\r\n');
  await once(server, 'request');
  const closed = once(socket, 'close');
  // With no time allowed, the timer soon closes all connections. The listener then ends well,
  // which leaves the drain error as the single failure, thrown as it is and not in an aggregate.
  await expect(lifecycle.close({ timeoutMs: 0 })).rejects.toThrow('an agent runs on');
  await closed;
  expect(server.listening).toBe(false);
});

test('a client that keeps its connection holds up no end', async () => {
  const lifecycle = new ServeAppLifecycleController();
  const server = createServer((_request, response) => void response.write('event'));
  const stream = once(server, 'request').then(([, response]) => response);
  // Turns off the server's own keep-alive timeout, so that it can't be what closes the connection.
  server.keepAliveTimeout = 0;
  lifecycle.bindServer(server, { drainHost: async () => (await stream).end() });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const address = server.address();
  const socket = connect(typeof address === 'object' && address ? address.port : 0, '127.0.0.1');
  socket.write('GET / HTTP/1.1\r\nHost: x\r\n\r\n');
  await once(socket, 'data');
  // The long limit keeps the forced close out of play: the connection must end because the drained
  // response finishes.
  const closing = lifecycle.close({ timeoutMs: 60_000 });
  // Reading goes on, as a socket reaches its end only once the data before it is consumed.
  socket.resume();
  await once(socket, 'close');
  await closing;
});
