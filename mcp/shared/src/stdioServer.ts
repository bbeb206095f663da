import { describeError } from './jsonLinesLog.ts';
import { readLines } from './readLines.ts';

/** A request of the client. */
export interface RequestMessage {
  id: string | number;
  method: string;
  params?: unknown;
}

export interface StdioServer {
  /** Answers by `sendResult` or `sendError`. When it fails, the client gets an internal error. */
  handleRequest(message: RequestMessage): Promise<void>;
  /** Each server logs in words of its own. */
  events: {
    started?(): void;
    notificationIgnored?(method: string): void;
    requestFailed(method: string, error: string): void;
    inputEnded(): void;
  };
  /** Lets go of what the server holds. Nothing waits for it. */
  close?(): void;
}

/** Reads requests until the client closes the pipe. They run side by side, each with its own answer. */
export function startStdioServer(server: StdioServer): void {
  // A line that a library prints would break the protocol.
  console.log = console.info = console.debug = console.error;
  // The client has gone, and with it the reason to run.
  process.stdout.on('error', () => process.exit(0));
  process.stderr.on('error', () => {});

  const endLines = readLines(process.stdin, line => handleLine(server, line));
  process.stdin.on('end', () => {
    endLines();
    server.events.inputEnded();
    server.close?.();
    // An answer that has been written may still be on its way through a slow pipe. Answers that are not
    // ready have no reader.
    process.stdout.write('', () => process.exit(0));
  });
  server.events.started?.();
}

export function sendResult(id: RequestMessage['id'], result: object): void {
  sendMessage({ jsonrpc: '2.0', id, result });
}

export function sendError(id: RequestMessage['id'] | null, code: number, message: string): void {
  sendMessage({ jsonrpc: '2.0', id, error: { code, message } });
}

function sendMessage(message: object): void {
  process.stdout.write(`${JSON.stringify(message)}\n`);
}

function handleLine(server: StdioServer, line: string): void {
  if (line.trim() === '') return;
  let message: Partial<RequestMessage> | null;
  try {
    message = JSON.parse(line);
  } catch {
    sendError(null, -32700, 'Parse error');
    return;
  }
  if (typeof message !== 'object' || message === null || Array.isArray(message)) {
    sendError(null, -32600, 'Invalid Request');
    return;
  }
  const { id, params } = message;
  const method = String(message.method);
  if (id === undefined || id === null) {
    if (method !== 'notifications/initialized') server.events.notificationIgnored?.(method);
    return;
  }
  server.handleRequest({ id, method, params }).catch((error: unknown) => {
    const text = describeError(error);
    server.events.requestFailed(method, text);
    sendError(id, -32603, `Internal error: ${text}`);
  });
}
