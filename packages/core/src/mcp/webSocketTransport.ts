import {
  deserializeMessage,
  type JSONRPCMessage,
  type Transport,
} from '@modelcontextprotocol/client';
import type { Dispatcher, WebSocket } from 'undici';
import { normalizeError } from '../utils/errors/errors.ts';
import { loadHttpClient } from '../utils/network/proxy.ts';

export interface WebSocketServer {
  url: string;
  getHeaders: () => Promise<Record<string, string>>;
  getDispatcher: () => Promise<Dispatcher>;
}

/** One message of the protocol in each frame. */
export class WebSocketTransport implements Transport {
  onclose?: () => void;
  onerror?: (error: Error) => void;
  onmessage?: (message: JSONRPCMessage) => void;

  private readonly server: WebSocketServer;
  private socket: WebSocket | undefined;
  private isClosed = false;

  constructor(server: WebSocketServer) {
    this.server = server;
  }

  async start(): Promise<void> {
    const { WebSocket } = await loadHttpClient();
    const [headers, dispatcher] = await Promise.all([
      this.server.getHeaders(),
      this.server.getDispatcher(),
    ]);
    if (this.isClosed) throw new Error('The connection was closed.');
    const socket = new WebSocket(this.server.url, { protocols: 'mcp', headers, dispatcher });
    this.socket = socket;
    await new Promise<void>((resolve, reject) => {
      socket.addEventListener('open', () => resolve());
      socket.addEventListener('error', ({ error, message }) => {
        const failure = error ? normalizeError(error) : new Error(message || 'WebSocket error');
        reject(failure);
        this.onerror?.(failure);
      });
      socket.addEventListener('close', ({ code, reason }) => {
        reject(new Error(`Connection closed (${code}${reason ? `: ${reason}` : ''})`));
        this.finish();
      });
      socket.addEventListener('message', ({ data }) => this.read(data));
    });
  }

  async send(message: JSONRPCMessage): Promise<void> {
    if (!this.socket || this.socket.readyState !== this.socket.OPEN) {
      throw new Error('Connection closed');
    }
    this.socket.send(JSON.stringify(message));
  }

  async close(): Promise<void> {
    this.socket?.close();
    this.finish();
  }

  private finish(): void {
    if (this.isClosed) return;
    this.isClosed = true;
    this.onclose?.();
  }

  private read(data: unknown): void {
    try {
      this.onmessage?.(deserializeMessage(String(data)));
    } catch (error) {
      this.onerror?.(normalizeError(error));
    }
  }
}
