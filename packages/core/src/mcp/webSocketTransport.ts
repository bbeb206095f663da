import type { JSONRPCMessage, Transport } from '@modelcontextprotocol/client';
import type WebSocket from 'ws';
import { normalizeError } from '../utils/errors/errors.ts';
import { openWebSocket } from '../utils/network/openWebSocket.ts';
import { readServerMessages } from './serverMessages.ts';

export interface WebSocketServer {
  url: string;
  getHeaders: () => Promise<Record<string, string>>;
}

/** One message of the protocol in each frame. */
export class WebSocketTransport implements Transport {
  onclose?: () => void;
  onerror?: (error: Error) => void;
  onmessage?: (message: JSONRPCMessage) => void;

  private readonly server: WebSocketServer;
  private readonly opening = new AbortController();
  private socket: WebSocket | undefined;
  private isClosed = false;

  constructor(server: WebSocketServer) {
    this.server = server;
  }

  async start(): Promise<void> {
    const headers = await this.server.getHeaders();
    const { signal } = this.opening;
    const socket = await openWebSocket(this.server.url, { protocols: ['mcp'], headers, signal });
    this.socket = socket;
    socket.on('error', error => this.onerror?.(error));
    socket.on('close', () => this.finish());
    socket.on('message', data => this.read(data));
  }

  async send(message: JSONRPCMessage): Promise<void> {
    if (!this.socket || this.socket.readyState !== this.socket.OPEN) {
      throw new Error('Connection closed');
    }
    this.socket.send(JSON.stringify(message));
  }

  async close(): Promise<void> {
    if (this.socket) this.socket.close();
    else this.opening.abort(new Error('The connection was closed.'));
    this.finish();
  }

  private finish(): void {
    if (this.isClosed) return;
    this.isClosed = true;
    this.onclose?.();
  }

  private read(data: unknown): void {
    try {
      for (const message of readServerMessages(String(data))) this.onmessage?.(message);
    } catch (error) {
      this.onerror?.(normalizeError(error));
    }
  }
}
