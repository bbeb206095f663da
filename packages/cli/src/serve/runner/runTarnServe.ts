/*
 * Opens the daemon's address first and loads what answers requests afterwards, so callers learn
 * the address while the application still starts. Workspaces, origins and the tool guard are
 * checked before a server is made; then one `ServeDaemon` record is built, which start, shutdown
 * and kill share. Early requests and upgrades wait on the single `application` promise, and the
 * sealed state of the lifecycle turns them away once the daemon is ending. Closing goes in a fixed
 * order: channel workers, seal, a start in progress, the listener, hosted services.
 */
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import type { IncomingMessage, RequestListener, Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Duplex } from 'node:stream';
import { brandSecret } from '@tarn-code/core/secrets/brandSecret';
import { getErrorMessage, hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { readTextIfPresent } from '@tarn-code/core/utils/files/readTextIfPresent';
import { readMember } from '@tarn-code/core/utils/json/members';
import { getUserSettingsPath } from '../../config/settings/settingsPaths.ts';
import { isSandboxWanted } from '../../entry/sandboxChoice.ts';
import type { ServeApplication } from '../app/createServeApp.ts';
import type { AgentSurroundings, ServeDaemon } from '../app/serveDaemon.ts';
import { channelWorkers } from '../channels/channelWorkers.ts';
import { formatHostForAuthority, isLoopbackBind } from '../gates/listenerIdentity.ts';
import { parseAllowOriginPatterns } from '../gates/originAllowlist.ts';
import { resolveRemoteServeToken } from '../gates/serveToken.ts';
import type { DaemonLog } from '../log/daemonLog.ts';
import { endHostedServices } from '../services/hostedService.ts';
import { voiceLeases } from '../voice/voiceLeaseCoordinator.ts';
import { endRuntimes, killRuntimes, noteFailureIn } from '../workspaces/endRuntimes.ts';
import { WorkspaceRegistry } from '../workspaces/workspaceRegistry.ts';
import { ServeAppLifecycleController } from './appLifecycle.ts';
import {
  boundRuntimeStartup,
  RUNTIME_STARTUP_CANCELLED_MESSAGE,
  resolveRuntimeStartupTimeoutMs,
  waitForRuntimeStartingForShutdown,
} from './runtimeStartup.ts';
import type { ServeHandle } from './serveHandle.ts';
import { createListener } from './serveListener.ts';
import { ServeOptionError, type ServeOptions } from './serveOptions.ts';
import {
  rejectDuplicateOrNestedWorkspaceInputs,
  validateAndCanonicalizeWorkspaceInput,
} from './startupChecks.ts';

/**
 * `runTarnServe` splits this: the log is kept apart, and all the rest becomes `daemon.agents`.
 */
export type ServeSurroundings = AgentSurroundings & { log: DaemonLog };

/** Completes when the address is open. What answers is loaded after that; see `runtimeReady`. */
export async function runTarnServe(
  given: ServeOptions,
  { log, ...agents }: ServeSurroundings,
): Promise<ServeHandle> {
  // Taken before the first await, so that `runTarnServeToListenMs` also covers the checks.
  const calledAt = Date.now();
  const workspaces = await chooseWorkspaces(given, agents.env);
  const [workspaceCwd = ''] = workspaces;
  checkOrigins(given);
  await checkToolGuard(given, agents.env);
  // A loopback address is not enough: when a sandbox is wanted, the daemon is treated like one
  // that others can reach. The settings are read for loopback addresses only, since `&&` stops
  // before that for others.
  const isForUserOnly = isLoopbackBind(given.hostname) && !(await wantsSandbox(agents.env));
  const { token, generated } = resolveRemoteServeToken(given.token, isForUserOnly);
  // The plain token is taken out here, so `daemon.options` can be passed around without it. The
  // daemon keeps it only in its branded form.
  const { token: _given, ...options } = given;
  const server = await createListener(options);
  // A listener that is closing has no address any more, but still answers those who are connected.
  let port = 0;
  // With port 0 the system picks the number, so it is known only after listening; until then this
  // gives 0. Afterwards the last number seen is kept.
  const getPort = () => {
    port = (server.address() as AddressInfo | null)?.port ?? port;
    return port;
  };
  const lifecycle = new ServeAppLifecycleController();
  // Hand on this very object, not a copy: `startup` gets its listening times later, in place, and
  // those who already hold the record see them.
  const daemon: ServeDaemon = {
    options: { ...options, workspace: workspaces },
    agents,
    token: token === undefined ? undefined : brandSecret(token),
    instanceNonce: randomBytes(16).toString('hex'),
    log,
    registry: new WorkspaceRegistry(),
    lifecycle,
    getPort,
    startup: { processStartedAt: Date.now() - Math.round(process.uptime() * 1_000) },
  };

  // The listener is registered before `listen` is called, so the event can't be missed.
  // `setImmediate` lets the code that waits for the address go on first, and only then does the
  // loading begin. If the address can't be opened, this never completes and no runtime is loaded.
  const isListening = new Promise(resolve => server.once('listening', () => setImmediate(resolve)));
  const starting = isListening.then(async () => {
    const { startServeRuntime } = await import('./serveRuntime.ts');
    // The daemon may have been closed while the module was loading. Without this check a runtime
    // would start after the shutdown had begun.
    if (lifecycle.isSealed) throw new Error(RUNTIME_STARTUP_CANCELLED_MESSAGE);
    return startServeRuntime(daemon);
  });
  const timeoutMs = resolveRuntimeStartupTimeoutMs(undefined, agents.env);
  // The time limit counts from the open address, not from the call, because `boundRuntimeStartup`
  // runs only in this callback.
  const application = isListening.then(() => boundRuntimeStartup(starting, timeoutMs));
  // A start may fail before anyone waits for it; the empty handler keeps that from becoming an
  // unhandled rejection. `runtimeReady` is a promise of its own and still carries the failure to
  // the caller.
  application.catch(() => {});
  lifecycle.bindServer(server, {
    startupReady: application,
    drainHost: () => endRuntimes(daemon),
  });
  // Both handlers are in place before the port opens, so even the first connection finds one.
  server.on('request', answerBy(application, lifecycle));
  server.on('upgrade', upgradeBy(application, lifecycle));
  await listen(server, options);
  const listenerReadyAt = Date.now();
  // With a process started at 1,000, a call at 1,300 and an open address at 1,450, these are 450
  // and 150 ms.
  Object.assign(daemon.startup, {
    listenerReadyAt,
    processToListenMs: listenerReadyAt - daemon.startup.processStartedAt,
    runTarnServeToListenMs: listenerReadyAt - calledAt,
  });

  // The certificate alone decides, because `parseServeOptions` refuses one without its key.
  const scheme = options.tlsCert === undefined ? 'http' : 'https';
  let closing: Promise<void> | undefined;
  return {
    url: `${scheme}://${formatHostForAuthority(options.hostname)}:${getPort()}`,
    workspaceCwd,
    generatedToken: generated ? token : undefined,
    runtimeReady: application.then(() => {}),
    close() {
      // A second call gets the promise of the first, so the shutdown runs once and each caller
      // learns of its failure.
      closing ??= closeDaemon(daemon, application);
      return closing;
    },
    // Nothing is awaited, as a process that exits runs no more promise callbacks. Without channel
    // workers the first line does nothing and the runtimes are still killed.
    killAllSync() {
      channelWorkers.peek(daemon)?.manager?.killAllSync();
      killRuntimes(daemon);
    },
  };
}

async function chooseWorkspaces(
  { workspace }: Pick<ServeOptions, 'workspace'>,
  env: NodeJS.ProcessEnv,
): Promise<string[]> {
  if (workspace.length > 0) {
    // The order is kept, since the first path becomes `workspaceCwd`. Duplicates are looked for
    // after this step, when different spellings of one folder can be compared.
    const paths = workspace.map(each => validateAndCanonicalizeWorkspaceInput(each));
    rejectDuplicateOrNestedWorkspaceInputs(paths);
    return paths;
  }
  const current = validateAndCanonicalizeWorkspaceInput(process.cwd());
  const editorFolders = env['TARN_CODE_IDE_WORKSPACE_PATH'];
  if (!editorFolders) return [current];
  const { addIdeWorkspaces } = await import('../app/ideWorkspaceRoots.ts');
  return addIdeWorkspaces(current, editorFolders);
}

/** Programs in the sandbox of a session could have the daemon work outside, so they must not know the way. */
async function wantsSandbox(env: NodeJS.ProcessEnv): Promise<boolean> {
  // A missing file counts as empty text, which leaves the choice to the environment.
  const text = readTextIfPresent(getUserSettingsPath()) ?? '';
  return isSandboxWanted(undefined, await readSandboxSetting(text), env);
}

async function readSandboxSetting(text: string): Promise<string | boolean | undefined> {
  // The parser is loaded for those only who may have chosen one.
  if (!text.includes('sandbox')) return undefined;
  const { parseJsoncObject } = await import('../../utils/jsoncEditor.ts');
  try {
    // The search for the word is only a cheap first test: a text that has it just in a comment is
    // parsed, too, and gives undefined here. So does a value that is neither text nor a boolean.
    const setting = readMember(readMember(parseJsoncObject(text), 'tools'), 'sandbox');
    return typeof setting === 'string' || typeof setting === 'boolean' ? setting : undefined;
  } catch {
    // Broken settings are told where they are used.
    return undefined;
  }
}

/** A wrong pattern is told before anything is started. */
function checkOrigins({ allowOrigin }: ServeOptions): void {
  try {
    // Called for its error alone; the patterns it returns are not kept.
    parseAllowOriginPatterns(allowOrigin);
  } catch (error) {
    throw new ServeOptionError(getErrorMessage(error));
  }
}

/** A guard that can't be asked is told then, too. Its code is loaded only for those who have one. */
async function checkToolGuard(options: ServeOptions, env: NodeJS.ProcessEnv): Promise<void> {
  if (options.toolGuard === undefined) return;
  const { createToolGuard } = await import('../toolGuards/createToolGuard.ts');
  createToolGuard(options, env);
}

/** Requests wait for the application, and for none that will never come. */
function answerBy(
  application: Promise<ServeApplication>,
  lifecycle: ServeAppLifecycleController,
): RequestListener {
  // Once this is set, requests reach the app in the same turn, without waiting for a promise.
  let ready: RequestListener | undefined;
  application.then(
    ({ app }) => void (ready = app),
    () => {},
  );
  return async (request, response) => {
    try {
      const answer = ready ?? (await application).app;
      // Looked at after the wait, because the daemon may have been sealed while the request was
      // held.
      if (!lifecycle.isSealed) return answer(request, response);
    } catch {
      // The runner tells what was wrong with the start.
    }
    const headers = { 'Content-Type': 'application/json', Connection: 'close', 'Retry-After': '5' };
    response.writeHead(503, headers);
    response.end('{"error":"The daemon is ending.","code":"daemon_ending"}');
  };
}

function upgradeBy(application: Promise<ServeApplication>, lifecycle: ServeAppLifecycleController) {
  return async (request: IncomingMessage, socket: Duplex, head: Buffer) => {
    // The server has let go of the socket: a caller that leaves meanwhile must not end the daemon.
    socket.on('error', () => {});
    // A failed start becomes undefined here, so the socket is destroyed below instead of this
    // async handler rejecting.
    const ready = await application.catch(() => undefined);
    if (ready && !lifecycle.isSealed) ready.sockets.upgrade(request, socket, head);
    else socket.destroy();
  };
}

async function listen(
  server: Server,
  { port, hostname }: Pick<ServeOptions, 'port' | 'hostname'>,
): Promise<void> {
  server.listen(port, hostname);
  try {
    // `once` rejects when the server emits an error first, which is how a failed bind gets to the
    // catch.
    await once(server, 'listening');
  } catch (error) {
    // An error with none of these codes leaves `code` undefined and is told in its own words.
    // EADDRINUSE for 7420 becomes "Port 7420 is in use" with advice.
    const [code] = Object.keys(LISTEN_ERRORS).filter(each => hasErrorCode(error, each));
    const describe = code && LISTEN_ERRORS[code];
    throw new ServeOptionError(describe ? describe(port, hostname) : getErrorMessage(error));
  }
}

const LISTEN_ERRORS: Readonly<Record<string, (port: number, hostname: string) => string>> = {
  EADDRINUSE: port =>
    `Port ${port} is in use, perhaps by another tarn serve. Choose one with --port, or 0 for any.`,
  EACCES: port =>
    `Port ${port} needs more rights than you have. Choose one above 1023 with --port.`,
  EADDRNOTAVAIL: (_port, hostname) => `This machine has no address ${hostname}.`,
  ENOTFOUND: (_port, hostname) => `There is no address ${hostname}.`,
};

/** Each step is tried, whatever has become of the one before. The first failure is told at the end. */
async function closeDaemon(
  daemon: ServeDaemon,
  application: Promise<ServeApplication>,
): Promise<void> {
  const { lifecycle, log } = daemon;
  // Their processes still talk to this one while they tell the chats.
  await channelWorkers
    .peek(daemon)
    ?.shutdown()
    .catch(noteFailureIn(log).bind(undefined, 'channels'));
  // From here on requests get a 503, so this must not come before the channel workers have
  // finished.
  lifecycle.seal();
  voiceLeases.peek(daemon)?.revoke('daemon_shutdown');
  // A start that failed is over as well, so its error is dropped and the shutdown goes on.
  await waitForRuntimeStartingForShutdown(application, log).catch(() => {});
  // The listener waits for them, too.
  application.then(
    ({ sockets }) => sockets.end(),
    () => {},
  );
  // The failure is held back, so that hosted services are ended before it is thrown.
  const [listener] = await Promise.allSettled([lifecycle.close()]);
  await endHostedServices(daemon, noteFailureIn(log));
  if (listener.status === 'rejected') throw listener.reason;
}
