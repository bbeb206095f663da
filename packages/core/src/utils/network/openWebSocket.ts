/** WebSockets, by the same way into the network as all requests. */
import type { LookupFunction } from 'node:net';
import type WebSocket from 'ws';
import { nameHost } from './networkError.ts';
import { findProxy } from './proxy.ts';

export interface WebSocketOptions {
  protocols?: readonly string[];
  headers?: Readonly<Record<string, string>>;
  /** Looks up the host in place of the system. A proxy on the way looks it up by itself. */
  lookup?: LookupFunction;
  /** Until the connection stands. */
  timeoutMs?: number;
  maxMessageBytes?: number;
  /** Gives up the connecting, and ends the connection later on. */
  signal?: AbortSignal | undefined;
}

/**
 * Gives the socket when its connection stands. Messages that are there already wait until the caller had a
 * moment to listen. After `close()` the end of a dead line is reported within half a minute.
 */
export async function openWebSocket(
  address: string,
  {
    protocols = [],
    headers = {},
    lookup,
    timeoutMs = 30_000,
    maxMessageBytes = 100 * 1024 * 1024,
    signal,
  }: WebSocketOptions = {},
): Promise<WebSocket> {
  signal?.throwIfAborted();
  const url = new URL(address);
  const [{ WebSocket: Client }, agent] = await Promise.all([import('ws'), createSocketAgent(url)]);
  signal?.throwIfAborted();
  const socket = new Client(url, [...protocols], {
    headers: { ...headers },
    handshakeTimeout: timeoutMs,
    maxPayload: maxMessageBytes,
    // Memory for it stays with each connection.
    perMessageDeflate: false,
    ...(agent ? { agent } : lookup && { lookup }),
  });
  const end = () => socket.terminate();
  signal?.addEventListener('abort', end, { once: true });
  socket.once('close', () => signal?.removeEventListener('abort', end));
  // A failure after the opening is followed by `close`, which every caller hears.
  socket.on('error', () => {});
  await new Promise<void>((resolve, reject) => {
    socket.once('open', resolve);
    socket.once('error', error => reject(signal?.aborted ? signal.reason : nameHost(error, url)));
    socket.once('open', () => {
      socket.pause();
      setImmediate(() => socket.resume());
    });
  });
  return socket;
}

/** For libraries that open their sockets themselves. Nothing when no proxy stands on the way. */
export async function createSocketAgent(url: URL) {
  const proxy = findProxy(url);
  if (!proxy) return undefined;
  const { HttpsProxyAgent } = await import('https-proxy-agent');
  return new HttpsProxyAgent(proxy);
}
