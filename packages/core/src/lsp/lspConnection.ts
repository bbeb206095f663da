/** The protocol's link to one language server: requests, notices and the answers that servers expect. */
import { createConnection, type Socket } from 'node:net';
import type { Readable, Writable } from 'node:stream';
import type { DataCallback, Disposable, MessageConnection } from 'vscode-jsonrpc/node';
import { createDebugLogger } from '../log/debugLogger.ts';
import { isRecord } from '../utils/json/isRecord.ts';
import { readMember, readText } from '../utils/json/members.ts';
import { cutText } from '../utils/text/formatters.ts';
import type { LspSocketOptions } from './lspTypes.ts';

export interface LspConnectionOptions {
  serverName: string;
  /** What the user has configured for the server, which asks for parts of it. */
  settings: unknown;
  workspaceFolders: ReadonlyArray<{ uri: string; name: string }>;
}

export interface LspRequestOptions {
  signal?: AbortSignal | undefined;
  timeoutMs?: number;
}

export interface LspMessage {
  method: string;
  params?: unknown;
}

type Library = typeof import('vscode-jsonrpc/node');

/** Loads the library of the protocol with the first server. */
export async function openLspConnection(
  input: Readable,
  output: Writable,
  options: LspConnectionOptions,
  close?: () => void,
): Promise<LspConnection> {
  return new LspConnection(await import('vscode-jsonrpc/node'), input, output, options, close);
}

export class LspConnection {
  private readonly library: Library;
  private readonly link: MessageConnection;
  private readonly close: () => void;
  private readonly options: LspConnectionOptions;
  private readonly registered = new Map<string, string>();
  private readonly listeners = new Set<(message: LspMessage) => void>();
  private readonly closeListeners = new Set<() => void>();
  /** What the server says it is busy with. */
  private readonly running = new Set<unknown>();
  isClosed = false;

  constructor(
    library: Library,
    input: Readable,
    output: Writable,
    options: LspConnectionOptions,
    close: () => void = () => {},
  ) {
    this.library = library;
    this.options = options;
    this.close = close;
    // A server that goes away while something is written to it closes the connection, no more.
    for (const stream of [input, output]) stream.on('error', () => this.end());
    this.link = library.createMessageConnection(
      limitMessages(new library.StreamMessageReader(input), input, () => this.end()),
      new library.StreamMessageWriter(output),
    );
    this.link.onError(([error]) => log.debug(`[${options.serverName}] ${error.message}`));
    this.link.onClose(() => this.end());
    this.link.onRequest((method, params) => this.answer(method, params));
    this.link.onNotification((method, params) => this.receive({ method, params }));
    // The library keeps these from all other listeners.
    this.link.onUnhandledProgress(params => this.followProgress(params));
    this.link.listen();
  }

  /** Fails when the server does, when it takes too long, and when the connection ends. */
  async request(
    method: string,
    params: unknown,
    { signal, timeoutMs = DEFAULT_LSP_REQUEST_TIMEOUT_MS }: LspRequestOptions = {},
  ): Promise<unknown> {
    signal?.throwIfAborted();
    if (this.isClosed) throw new LspConnectionClosedError();
    const cancel = new this.library.CancellationTokenSource();
    let timer: NodeJS.Timeout | undefined;
    let onAbort = () => {};
    const stopped = new Promise<never>((_, reject) => {
      const seconds = Math.round(timeoutMs / 1_000);
      const late = new Error(`no answer to ${method} within ${seconds} seconds`);
      timer = setTimeout(() => reject(late), timeoutMs);
      onAbort = () => reject(signal?.reason);
      signal?.addEventListener('abort', onAbort, { once: true });
    });
    try {
      const answer = this.link.sendRequest(method, params, cancel.token);
      return await Promise.race([answer, stopped]);
    } catch (error) {
      // Some servers go on working on what nobody waits for any more.
      cancel.cancel();
      throw this.isClosed && !signal?.aborted ? new LspConnectionClosedError() : error;
    } finally {
      clearTimeout(timer);
      signal?.removeEventListener('abort', onAbort);
    }
  }

  /** For what needs no answer. Whoever sends to a server that is gone learns it from the next request. */
  send({ method, params }: LspMessage): void {
    if (this.isClosed) return;
    this.link.sendNotification(method, params).catch(error => {
      log.debug(`[${this.options.serverName}] ${method} was not sent:`, error);
    });
  }

  /** The protocol's own end. Settles when the server has answered. */
  async shutdown(): Promise<void> {
    await this.request('shutdown', undefined);
    this.send({ method: 'exit' });
  }

  end(): void {
    if (this.isClosed) return;
    this.isClosed = true;
    // Requests that are under way fail with it.
    this.link.dispose();
    this.close();
    for (const listener of this.closeListeners) listener();
  }

  onClose(listener: () => void): void {
    this.closeListeners.add(listener);
  }

  onNotification(listener: (message: LspMessage) => void): void {
    this.listeners.add(listener);
  }

  /** Whether the server has said later than at its start that it answers this. */
  hasRegistered(method: string): boolean {
    return [...this.registered.values()].includes(method);
  }

  /** Whether the server says that it is at work, such as reading the whole project. */
  isWorking(): boolean {
    return this.running.size > 0;
  }

  private receive(message: LspMessage): void {
    for (const listener of this.listeners) listener(message);
  }

  private followProgress(params: unknown): void {
    const token = readMember(params, 'token');
    const kind = readText(readMember(params, 'value'), 'kind');
    if (kind === 'end') this.running.delete(token);
    else if (kind === 'begin' && this.running.size < MAX_REGISTRATIONS) this.running.add(token);
  }

  /** A server that gets no answer waits for ever, and shows it only at the next request. */
  private answer(method: string, params: unknown): unknown {
    const { settings, workspaceFolders } = this.options;
    switch (method) {
      case 'workspace/configuration':
        return toList(readMember(params, 'items')).map(item =>
          readSettings(settings, readText(item, 'section')),
        );
      case 'workspace/workspaceFolders':
        return workspaceFolders;
      case 'workspace/applyEdit':
        return { applied: false, failureReason: 'Changes are made by the user of the server.' };
      case 'window/showDocument':
        return { success: false };
      case 'client/registerCapability':
        for (const registration of toList(readMember(params, 'registrations'))) {
          const id = readText(registration, 'id');
          if (this.registered.size >= MAX_REGISTRATIONS) break;
          if (id !== undefined) this.registered.set(id, readText(registration, 'method') ?? '');
        }
        this.receive({ method, params });
        return null;
      case 'client/unregisterCapability':
        // The protocol has this spelling.
        for (const registration of toList(readMember(params, 'unregisterations'))) {
          this.registered.delete(readText(registration, 'id') ?? '');
        }
        return null;
      case 'window/workDoneProgress/create':
      case 'window/showMessageRequest':
        return null;
      default:
        if (/^workspace\/.+\/refresh$/.test(method)) return null;
        return new this.library.ResponseError(
          this.library.ErrorCodes.MethodNotFound,
          `Not supported: ${cutText(method, MAX_METHOD_LENGTH)}`,
        );
    }
  }
}

/** The server went away. A restarted one can still answer. */
export class LspConnectionClosedError extends Error {
  override readonly name = 'LspConnectionClosedError';

  constructor() {
    super('the language server has ended');
  }
}

export type ConnectSocket = (
  socket: LspSocketOptions,
  timeoutMs: number,
) => Promise<{ connection: LspConnection }>;

/** Makes connections to servers that listen for them. */
export function createSocketConnector(options: LspConnectionOptions): ConnectSocket {
  return async (target, timeoutMs) => {
    const socket = await openSocket(target, timeoutMs);
    const connection = await openLspConnection(socket, socket, options, () => socket.destroy());
    return { connection };
  };
}

async function openSocket(
  { path, port, host = '127.0.0.1' }: LspSocketOptions,
  timeoutMs: number,
): Promise<Socket> {
  const socket = path ? createConnection({ path }) : createConnection({ port: port ?? 0, host });
  return await new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      socket.destroy();
      reject(new Error('LSP server connection timeout'));
    }, timeoutMs);
    socket.once('connect', () => {
      clearTimeout(timer);
      socket.off('error', reject);
      resolve(socket);
    });
    socket.once('error', error => {
      clearTimeout(timer);
      reject(error);
    });
  });
}

/** The library keeps whatever comes until the message is complete, and a server can announce any length. */
function limitMessages(
  reader: InstanceType<Library['StreamMessageReader']>,
  input: Readable,
  giveUp: () => void,
) {
  let pending = 0;
  input.on('data', (chunk: Buffer) => {
    pending += chunk.length;
    if (pending > MAX_MESSAGE_BYTES) giveUp();
  });
  const listen = reader.listen.bind(reader);
  reader.listen = (callback: DataCallback): Disposable =>
    listen(message => {
      pending = 0;
      callback(message);
    });
  return reader;
}

/** Looks for `python.analysis` under that name, and then for `analysis` within `python`. */
function readSettings(settings: unknown, section: string | undefined): unknown {
  if (section === undefined) return settings ?? null;
  if (isRecord(settings) && Object.hasOwn(settings, section)) return settings[section];
  let value = settings;
  for (const name of section.split('.')) {
    value = isRecord(value) && Object.hasOwn(value, name) ? value[name] : undefined;
  }
  return value ?? null;
}

function toList(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

const DEFAULT_LSP_REQUEST_TIMEOUT_MS = 30_000;
const MAX_MESSAGE_BYTES = 128 * 1024 * 1024;
const MAX_REGISTRATIONS = 10_000;
const MAX_METHOD_LENGTH = 100;
const log = createDebugLogger('LSP');
