/** How one language server is started: from the question of trust to the end of the handshake. */
import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import spawn from 'cross-spawn';
import { createDebugLogger } from '../log/debugLogger.ts';
import { isLoaderEnvKey, scrubChildEnvironment } from '../runtime/envKeys.ts';
import {
  activeChildProcesses,
  endProcessGroup,
  releaseCommand,
} from '../shell/execution/runningProcesses.ts';
import { getErrorMessage, hasErrorCode } from '../utils/errors/errors.ts';
import { isRecord } from '../utils/json/isRecord.ts';
import { readMember } from '../utils/json/members.ts';
import { getRealPath, isSubpath } from '../utils/paths/paths.ts';
import { realpathNearestExisting } from '../utils/paths/symlinks.ts';
import { cutTextStart } from '../utils/text/formatters.ts';
import { sanitizeMultilineForDisplay } from '../utils/text/sanitizeText.ts';
import {
  type ConnectSocket,
  createSocketConnector,
  type LspConnection,
  type LspConnectionOptions,
  openLspConnection,
} from './lspConnection.ts';
import type { LspServerConfig, LspServerStatus, LspSocketOptions } from './lspTypes.ts';

/** What is known of a server's process, also after its end. */
export interface LspProcessDiagnostics {
  exitCode?: number | null;
  signal?: NodeJS.Signals | null;
  /** The end of what it wrote to its error output, which mostly says why it does not work. */
  errorOutput: string;
}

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
  error?: Error | undefined;
}

export interface LaunchContext {
  workspaceRoot: string;
  requireTrustedWorkspace: boolean;
  isTrusted: boolean;
}

/** Opens the server's connection, ready for requests. What a failed start leaves is on the handle. */
export async function launchServer(
  name: string,
  handle: LspServerHandle,
  context: LaunchContext,
  signal: AbortSignal,
): Promise<void> {
  const { config } = handle;
  if (!checkWorkspaceTrust(name, config, context)) throw new Error('the workspace is not trusted');
  if (config.command) {
    if (!isPathSafe(config.command, context.workspaceRoot, config.workspaceFolder)) {
      throw new Error(`the command ${config.command} leads out of the workspace`);
    }
    // After a crash it is known to be there, and somebody may be waiting.
    if (!handle.isCommandKnown) await probeCommand(config, signal);
    handle.isCommandKnown = true;
    startProcess(name, handle);
  }
  const limit = config.startupTimeout ?? DEFAULT_LSP_STARTUP_TIMEOUT_MS;
  const deadline = Date.now() + limit;
  const connection = await connect(name, handle, limit, signal);
  handle.connection = connection;
  const exit = createStartupExitWatcher(name, handle);
  try {
    const timeoutMs = Math.max(1, deadline - Date.now());
    const answer = connection.request('initialize', createInitializeParams(config), { timeoutMs });
    const result = await raceStartupAbort(answer, signal, undefined, exit?.failure);
    const capabilities = readMember(result, 'capabilities');
    handle.capabilities = isRecord(capabilities) ? capabilities : {};
  } catch (error) {
    // The end of its output comes first; how the process has ended says more.
    if (exit && connection.isClosed)
      await Promise.race([exit.failure, delayWithAbort(EXIT_NEWS_MS)]);
    throw error;
  } finally {
    exit?.dispose();
  }
  connection.send({ method: 'initialized', params: {} });
  const { settings } = config;
  if (settings === undefined) return;
  connection.send({ method: 'workspace/didChangeConfiguration', params: { settings } });
}

/** A project must not start anything before its user trusts it. */
export function checkWorkspaceTrust(
  serverName: string,
  { command, transport, trustRequired }: LspServerConfig,
  { isTrusted, requireTrustedWorkspace }: LaunchContext,
): boolean {
  if (isTrusted) return true;
  if (requireTrustedWorkspace || trustRequired) {
    const what = command ?? transport;
    log.warn(`Workspace not trusted, skipping LSP server ${serverName} (${what})`);
    return false;
  }
  log.info(
    `Untrusted workspace, but LSP server ${serverName} has trustRequired=false, attempting cautious startup`,
  );
  return true;
}

/**
 * A bare name is found on the user's search path, and a full path was written on purpose. Any other
 * must stay in the workspace, also when a link stands in the way.
 */
export function isPathSafe(
  command: string,
  workspacePath: string,
  workingDirectory: string = workspacePath,
): boolean {
  if (!isWrittenAsPath(command) || path.isAbsolute(command)) return true;
  const target = path.resolve(workingDirectory, command);
  return (
    isSubpath(path.resolve(workspacePath), target) &&
    isSubpath(getRealPath(workspacePath), realpathNearestExisting(target))
  );
}

/** The environment of a server: as for a shell, with what its configuration adds. */
export function buildProcessEnv(env: LspServerConfig['env']): NodeJS.ProcessEnv {
  return mergeEnv(env, isSecuritySensitive, 'LSP server');
}

/** The command is looked up on the user's own search path. */
export function buildCommandProbeEnv(env: LspServerConfig['env']): NodeJS.ProcessEnv {
  const isRefused = (key: string) => isSecuritySensitive(key) || key.toUpperCase() === 'PATH';
  return mergeEnv(env, isRefused, 'LSP command probe');
}

/** A server may be told where the modules of its language lie, but not what else to load at its start. */
function isSecuritySensitive(key: string): boolean {
  return isLoaderEnvKey(key) && !['NODE_PATH', 'PYTHONPATH'].includes(key.toUpperCase());
}

function mergeEnv(
  env: LspServerConfig['env'] = {},
  isRefused: (key: string) => boolean,
  what: string,
): NodeJS.ProcessEnv {
  const allowed = Object.entries(env).filter(([key]) => {
    if (!isRefused(key)) return true;
    log.warn(`Ignoring security-sensitive ${what} env override: ${key}`);
    return false;
  });
  return scrubChildEnvironment(process.env, Object.fromEntries(allowed));
}

/** Fails only when there is no such command: many servers don't know the option. */
async function probeCommand(config: LspServerConfig, signal: AbortSignal): Promise<void> {
  const command = resolveServerCommand(config);
  const child = spawn(command, ['--version'], {
    cwd: config.workspaceFolder,
    env: buildCommandProbeEnv(config.env),
    stdio: 'ignore',
    detached: process.platform !== 'win32',
    windowsHide: true,
  });
  const end = () => endProcess(child, PROBE_GRACE_MS);
  const timer = setTimeout(end, PROBE_LIMIT_MS);
  if (child.pid !== undefined) activeChildProcesses.add(child.pid);
  try {
    await raceStartupAbort(once(child, 'exit'), signal);
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) {
      throw new Error(`command not found: ${command} (started in ${config.workspaceFolder})`);
    }
    if (signal.aborted) {
      end();
      throw error;
    }
    log.debug(`${command} --version failed:`, error);
  } finally {
    clearTimeout(timer);
    if (child.pid !== undefined) releaseCommand(child.pid);
  }
}

function startProcess(name: string, handle: LspServerHandle): void {
  const { config } = handle;
  const child = spawn(resolveServerCommand(config), config.args ?? [], {
    cwd: config.workspaceFolder,
    env: buildProcessEnv(config.env),
    stdio: config.transport === 'stdio' ? 'pipe' : ['ignore', 'ignore', 'pipe'],
    // A group of its own: the keys that end a program in the terminal are not meant for it, and
    // whatever it starts can be ended with it.
    detached: process.platform !== 'win32',
    windowsHide: true,
  });
  const diagnostics: LspProcessDiagnostics = { errorOutput: '' };
  handle.process = child;
  handle.processDiagnostics = diagnostics;
  const { pid } = child;
  if (pid !== undefined) activeChildProcesses.add(pid);
  child.on('error', error => log.warn(`LSP server ${name}:`, error));
  child.stderr?.on('error', () => {});
  child.stderr?.on('data', chunk => {
    const text = String(chunk);
    diagnostics.errorOutput = cutTextStart(diagnostics.errorOutput + text, ERROR_OUTPUT_CHARS);
    log.debug(`[${name}] ${cutTextStart(text.trimEnd(), ERROR_OUTPUT_CHARS)}`);
  });
  child.once('exit', (exitCode, signal) => {
    Object.assign(diagnostics, { exitCode, signal });
    // What it has started would work on for nobody.
    if (pid !== undefined) endProcess(child, CHILDREN_GRACE_MS);
  });
}

/** Ends a process with all that it has started. */
export function endProcess(child: ChildProcess, graceMs: number): void {
  if (child.pid === undefined) return;
  endProcessGroup(child.pid, { graceMs, killDirectly: () => child.kill('SIGKILL') });
  activeChildProcesses.delete(child.pid);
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
  if (config.transport === 'stdio') {
    const { stdin, stdout } = child ?? {};
    if (!stdin || !stdout) throw new Error('the server has no input or output');
    return await openLspConnection(stdout, stdin, options, () => {
      stdin.end();
      stdout.destroy();
    });
  }
  const early = child && watchSocketProcessEarlyExit(child, handle.processDiagnostics);
  try {
    const connection = connectSocketWithRetry(
      createSocketConnector(options),
      config.socket ?? {},
      limit,
      signal,
    );
    return await raceStartupAbort(connection, signal, it => it.end(), early?.failure);
  } finally {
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
    const left = deadline - Date.now();
    if (left <= 0) throw new Error('LSP server connection timeout');
    try {
      const connecting = connectSocket(socket, left);
      const { connection } = await raceStartupAbort(connecting, signal, it => it.connection.end());
      return connection;
    } catch (error) {
      if (signal?.aborted || Date.now() >= deadline) throw error;
      const wait = Math.min(
        DEFAULT_LSP_SOCKET_RETRY_DELAY_MS * attempt,
        DEFAULT_LSP_SOCKET_MAX_RETRY_DELAY_MS,
      );
      await delayWithAbort(wait, signal);
    }
  }
}

export interface ExitWatcher {
  /** Rejects when the process ends. */
  failure: Promise<never>;
  dispose(): void;
}

export function createStartupExitWatcher(
  name: string,
  handle: LspServerHandle,
): ExitWatcher | undefined {
  return (
    handle.process &&
    watchExit(handle.process, (code, signal) => {
      handle.processExitedUnexpectedly = true;
      return `LSP server ${name} exited before initialization completed (code ${code ?? 'unknown'}, signal ${signal ?? 'unknown'})`;
    })
  );
}

export function watchSocketProcessEarlyExit(
  child: ChildProcess,
  diagnostics?: LspProcessDiagnostics,
): ExitWatcher {
  return watchExit(child, (exitCode, signal) => {
    if (diagnostics) Object.assign(diagnostics, { exitCode, signal });
    return `LSP server exited before socket connection was ready: code=${exitCode ?? 'unknown'}, signal=${signal ?? 'none'}`;
  });
}

function watchExit(
  child: ChildProcess,
  explain: (code: number | null, signal: NodeJS.Signals | null) => string,
): ExitWatcher {
  let onExit: (code: number | null, signal: NodeJS.Signals | null) => void = () => {};
  const failure = new Promise<never>((_, reject) => {
    onExit = (code, signal) => reject(new Error(explain(code, signal)));
    if (hasExited(child)) onExit(child.exitCode, child.signalCode);
    else child.once('exit', onExit);
  });
  // Whoever no longer waits has learned it in another way.
  failure.catch(() => {});
  return { failure, dispose: () => child.off('exit', onExit) };
}

export function hasExited({ exitCode, signalCode }: ChildProcess): boolean {
  return exitCode !== null || signalCode !== null;
}

export async function delayWithAbort(
  ms: number,
  signal?: AbortSignal,
  createError: () => Error = createCancelError,
): Promise<void> {
  if (signal?.aborted) throw createError();
  await new Promise<void>((resolve, reject) => {
    const onAbort = () => {
      clearTimeout(timer);
      reject(createError());
    };
    const timer = setTimeout(() => {
      signal?.removeEventListener('abort', onAbort);
      resolve();
    }, ms);
    signal?.addEventListener('abort', onAbort, { once: true });
  });
}

/** The first of the promise, a cancel and a failure. The clean-up gets a value that comes too late. */
export async function raceStartupAbort<Value>(
  promise: Promise<Value>,
  signal?: AbortSignal,
  cleanUp?: (value: Value) => void,
  failure?: Promise<never>,
): Promise<Value> {
  let isOver = false;
  void promise.then(
    value => {
      if (isOver) cleanUp?.(value);
    },
    () => {},
  );
  let onAbort = () => {};
  const cancelled = new Promise<never>((_, reject) => {
    onAbort = () => reject(createCancelError());
    if (signal?.aborted) onAbort();
    else signal?.addEventListener('abort', onAbort, { once: true });
  });
  try {
    return await Promise.race([cancelled, promise, ...(failure ? [failure] : [])]);
  } catch (error) {
    isOver = true;
    throw error;
  } finally {
    signal?.removeEventListener('abort', onAbort);
  }
}

/** Why a server does not work, with what it has written last. */
export function explainFailure(error: unknown, diagnostics?: LspProcessDiagnostics): Error {
  const lines = sanitizeMultilineForDisplay(diagnostics?.errorOutput ?? '')
    .trim()
    .split('\n')
    .slice(-ERROR_LINES);
  const output = lines.join('\n').trim();
  const message = getErrorMessage(error);
  return new Error(output ? `${message}\nIt wrote last: ${output}` : message, { cause: error });
}

function createCancelError(): Error {
  return new Error('LSP server startup cancelled');
}

function isWrittenAsPath(command: string): boolean {
  return command.includes('/') || command.includes(path.sep);
}

function resolveServerCommand({ command = '', workspaceFolder }: LspServerConfig): string {
  return isWrittenAsPath(command) ? path.resolve(workspaceFolder, command) : command;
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
const EXIT_NEWS_MS = 500;
const PROBE_LIMIT_MS = 1_000;
const PROBE_GRACE_MS = 200;
const CHILDREN_GRACE_MS = 500;
const ERROR_OUTPUT_CHARS = 4_000;
const ERROR_LINES = 5;
const log = createDebugLogger('LSP');
