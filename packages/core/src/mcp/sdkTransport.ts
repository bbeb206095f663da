import type { JSONRPCMessage, Transport } from '@modelcontextprotocol/client';
import { getErrorMessage, normalizeError } from '../utils/errors/errors.ts';

/** Carries a message to the program that hosts the server, and gives the server's answer. */
export type SendSdkMessage = (server: string, message: unknown) => Promise<unknown>;

/** A server inside of the program that drives the session. It never speaks unasked. */
export class SdkTransport implements Transport {
  onclose?: () => void;
  onerror?: (error: Error) => void;
  onmessage?: (message: JSONRPCMessage) => void;

  private readonly server: string;
  private readonly sendMessage: SendSdkMessage;

  constructor(server: string, sendMessage: SendSdkMessage) {
    this.server = server;
    this.sendMessage = sendMessage;
  }

  async start(): Promise<void> {}

  async send(message: JSONRPCMessage): Promise<void> {
    const id = 'id' in message && 'method' in message ? message.id : undefined;
    // The protocol layer waits for `send` before it looks at the clock or at a cancellation.
    void this.exchange(message, id);
  }

  async close(): Promise<void> {
    this.onclose?.();
  }

  private async exchange(message: JSONRPCMessage, id: string | number | undefined): Promise<void> {
    try {
      const answer = await this.sendMessage(this.server, message);
      // A notification gets an answer from some hosts, for which the library does not wait.
      if (id !== undefined && isAnswerTo(answer, id)) this.onmessage?.(answer);
      else if (id !== undefined) throw new Error('The program gave no answer of the server.');
    } catch (error) {
      this.onerror?.(normalizeError(error));
      if (id === undefined) return;
      const failure = { code: INTERNAL_ERROR, message: getErrorMessage(error) };
      this.onmessage?.({ jsonrpc: '2.0', id, error: failure });
    }
  }
}

function isAnswerTo(answer: unknown, id: string | number): answer is JSONRPCMessage {
  return typeof answer === 'object' && answer !== null && Reflect.get(answer, 'id') === id;
}

const INTERNAL_ERROR = -32603;
