/** How one language server is started: from the question of trust to the end of the handshake. */
import type { ChildProcess } from 'node:child_process';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { isRecord } from '../utils/json/isRecord.ts';
import { readMember } from '../utils/json/members.ts';
import { createCancelError, delayWithAbort, raceStartupAbort } from './abortableWaits.ts';
import {
  type ConnectSocket,
  createSocketConnector,
  type LspConnection,
  type LspConnectionOptions,
  openLspConnection,
} from './lspConnection.ts';
import type { LspServerConfig, LspServerStatus, LspSocketOptions } from './lspTypes.ts';
import { checkWorkspaceTrust, isPathSafe, type LaunchContext } from './serverCommand.ts';
import {
  type LspProcessDiagnostics,
  probeCommand,
  startProcess,
  watchExit,
} from './serverProcess.ts';

/** One server of the session. */
export interface LspServerHandle {
  readonly config: LspServerConfig;
  /** The command was found. */
  isCommandKnown?: boolean;
  status: LspServerStatus;
  connection?: LspConnection | undefined;
  process?: ChildProcess | undefined;
  processDiagnostics?: LspProcessDiagnostics | undefined;
  /** What the server has said it can do. */
  capabilities?: Record<string, unknown> | undefined;
  startingPromise?: Promise<void> | undefined;
  startupAbortController?: AbortController | undefined;
  /** Goes on until the server has come back after a crash, or has not. */
  restart?: Promise<void> | undefined;
  /** An exit is then no crash. */
  stopRequested: boolean;
  processExitedUnexpectedly: boolean;
  /** Since the last stop. */
  restartAttempts: number;
  warmedUp: boolean;
  /** Reading the project has taken longer than a question can wait. */
  isSlow?: boolean | undefined;
  error?: Error | undefined;
}

/** Opens the server's connection, ready for requests. What a failed start leaves is on the handle. */
export async function launchServer(
  name: string,
  handle: LspServerHandle,
  context: LaunchContext,
  signal: AbortSignal,
): Promise<void> {
  const { config } = handle;
  // Trust comes first, since everything below it runs a command or opens a connection that the
  // workspace's configuration has named.
  if (!checkWorkspaceTrust(name, config, context)) throw new Error('the workspace is not trusted');
  // A configuration without a command starts no process. The connection then goes to a socket that
  // is already served, and both exit watches are left out.
  if (config.command) {
    if (!isPathSafe(config.command, context.workspaceRoot, config.workspaceFolder)) {
      throw new Error(`the command ${config.command} leads out of the workspace`);
    }
    // After a crash it is known to be there, and somebody may be waiting.
    if (!handle.isCommandKnown) await probeCommand(config, signal);
    // Reached only when the probe has not thrown, so a command that was not found is probed again
    // at the next launch.
    handle.isCommandKnown = true;
    const started = startProcess(name, config);
    // On the handle before anything is connected, so that a start that fails later still leaves
    // the process where the caller finds it.
    handle.process = started.process;
    handle.processDiagnostics = started.diagnostics;
  }
  const limit = config.startupTimeout ?? DEFAULT_LSP_STARTUP_TIMEOUT_MS;
  // One limit covers connecting and the handshake, while the probe before it does not count. With
  // 10,000 ms and a connection that took 4,000, the answer to `initialize` has 6,000 left.
  const deadline = Date.now() + limit;
  const connection = await connect(name, handle, limit, signal);
  // Nothing here ends the connection when the handshake fails; that is left to whoever holds the
  // handle.
  handle.connection = connection;
  // Watches the process during the handshake only. The callback marks the handle and words the
  // error with which the race below fails.
  const exit =
    handle.process &&
    watchExit(handle.process, (code, signal) => {
      handle.processExitedUnexpectedly = true;
      return `LSP server ${name} exited before initialization completed (code ${code ?? 'unknown'}, signal ${signal ?? 'unknown'})`;
    });
  try {
    // Connecting may have used up the whole limit, and a timer needs a positive time.
    const timeoutMs = Math.max(1, deadline - Date.now());
    const answer = connection.request('initialize', createInitializeParams(config), { timeoutMs });
    const result = await raceStartupAbort(answer, signal, undefined, exit?.failure);
    const capabilities = readMember(result, 'capabilities');
    // An answer without usable capabilities still counts as a start; the server then simply offers
    // nothing.
    handle.capabilities = isRecord(capabilities) ? capabilities : {};
  } catch (error) {
    // The end of its output comes first; how the process has ended says more.
    if (exit && connection.isClosed)
      await Promise.race([exit.failure, delayWithAbort(EXIT_NEWS_MS)]);
    throw error;
  } finally {
    exit?.dispose();
  }
  // The protocol wants this notice after the answer to `initialize` and before other notices, so
  // the settings come second.
  connection.send({ method: 'initialized', params: {} });
  const { settings } = config;
  if (settings === undefined) return;
  connection.send({ method: 'workspace/didChangeConfiguration', params: { settings } });
}

async function connect(
  name: string,
  handle: LspServerHandle,
  limit: number,
  signal: AbortSignal,
): Promise<LspConnection> {
  const { config, process: child } = handle;
  const options: LspConnectionOptions = {
    serverName: name,
    settings: config.settings,
    workspaceFolders: [getWorkspaceFolder(config)],
  };
  // The server's output is the input here and the other way round, which is why `stdout` is passed
  // first. Closing the connection closes both streams but does not kill the process.
  if (config.transport === 'stdio') {
    const { stdin, stdout } = child ?? {};
    if (!stdin || !stdout) throw new Error('the server has no input or output');
    return await openLspConnection(stdout, stdin, options, () => {
      stdin.end();
      stdout.destroy();
    });
  }
  // A server that crashes before it listens ends the wait at once, where the retries alone would
  // go on until the limit.
  const early =
    child &&
    watchExit(
      child,
      (code, signal) =>
        `LSP server exited before socket connection was ready: code=${code ?? 'unknown'}, signal=${signal ?? 'none'}`,
    );
  try {
    const connection = connectSocketWithRetry(
      createSocketConnector(options),
      config.socket ?? {},
      limit,
      signal,
    );
    // The callback ends a connection that nobody here will take over, and its socket with it.
    return await raceStartupAbort(connection, signal, it => it.end(), early?.failure);
  } finally {
    // Also after success, because launchServer sets its own watch for the handshake.
    early?.dispose();
  }
}

/** A server that was only just started may take a while before it listens. */
export async function connectSocketWithRetry(
  connectSocket: ConnectSocket,
  socket: LspSocketOptions,
  timeoutMs: number,
  signal?: AbortSignal,
): Promise<LspConnection> {
  const deadline = Date.now() + timeoutMs;
  for (let attempt = 1; ; attempt++) {
    if (signal?.aborted) throw createCancelError();
    // Each attempt may use all the time that is left, so one that hangs can take up the rest of
    // the limit.
    const left = deadline - Date.now();
    if (left <= 0) throw new Error('LSP server connection timeout');
    try {
      const connecting = connectSocket(socket, left);
      const { connection } = await raceStartupAbort(connecting, signal, it => it.connection.end());
      return connection;
    } catch (error) {
      if (signal?.aborted || Date.now() >= deadline) throw error;
      // The pauses are 250, 500, 750 and then always 1,000 ms. They are not cut to the time left:
      // the check at the top of the loop finds the limit passed.
      const wait = Math.min(
        DEFAULT_LSP_SOCKET_RETRY_DELAY_MS * attempt,
        DEFAULT_LSP_SOCKET_MAX_RETRY_DELAY_MS,
      );
      await delayWithAbort(wait, signal);
    }
  }
}

function getWorkspaceFolder({ workspaceFolder, rootUri }: LspServerConfig) {
  const uri = rootUri ?? pathToFileURL(workspaceFolder).href;
  return { uri, name: path.basename(workspaceFolder) };
}

function createInitializeParams(config: LspServerConfig): object {
  const folder = getWorkspaceFolder(config);
  return {
    processId: process.pid,
    clientInfo: { name: 'tarn' },
    rootPath: config.workspaceFolder,
    rootUri: folder.uri,
    workspaceFolders: [folder],
    initializationOptions: config.initializationOptions,
    capabilities: CLIENT_CAPABILITIES,
  };
}

/**
 * What is promised here has to match the code that answers. `configuration` and `workspaceFolders`
 * are served by LspConnection, which refuses `workspace/applyEdit`, hence `applyEdit: false`. The
 * offset encoding is that of JavaScript strings. Link support and nested symbols bring the shapes
 * that the normalizers take.
 */
const CLIENT_CAPABILITIES = {
  general: { positionEncodings: ['utf-16'] },
  window: { workDoneProgress: true },
  workspace: {
    applyEdit: false,
    configuration: true,
    workspaceFolders: true,
    didChangeConfiguration: { dynamicRegistration: true },
    didChangeWatchedFiles: { dynamicRegistration: true, relativePatternSupport: true },
    workspaceEdit: { documentChanges: true },
    symbol: {},
  },
  textDocument: {
    synchronization: { didSave: true },
    hover: { contentFormat: ['markdown', 'plaintext'] },
    definition: { linkSupport: true },
    implementation: { linkSupport: true },
    references: {},
    documentSymbol: { hierarchicalDocumentSymbolSupport: true },
    callHierarchy: {},
    publishDiagnostics: { relatedInformation: true, versionSupport: true },
    diagnostic: { dynamicRegistration: true },
    codeAction: {
      isPreferredSupport: true,
      dataSupport: true,
      resolveSupport: { properties: ['edit'] },
      codeActionLiteralSupport: {
        codeActionKind: { valueSet: ['quickfix', 'refactor', 'source'] },
      },
    },
  },
};

const DEFAULT_LSP_STARTUP_TIMEOUT_MS = 10_000;
const DEFAULT_LSP_SOCKET_RETRY_DELAY_MS = 250;
const DEFAULT_LSP_SOCKET_MAX_RETRY_DELAY_MS = 1_000;
/**
 * How long a failed handshake waits for the exit code once the connection has closed.
 */
const EXIT_NEWS_MS = 500;
