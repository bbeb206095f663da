import { once } from 'node:events';
import { readFileSync, statSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import { createServer as createTlsServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { getErrorMessage, hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { canonicalizeWorkspacePath } from '@tarn-code/core/utils/paths/paths';
import { readTrustPolicy } from '../../config/trust/readTrustPolicy.ts';
import { createServeApp } from '../app/createServeApp.ts';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { formatHostForAuthority, isLoopbackBind } from '../gates/listenerIdentity.ts';
import { resolveRemoteServeToken } from '../gates/serveToken.ts';
import type { DaemonLog } from '../log/daemonLog.ts';
import { endHostedServices } from '../services/hostedService.ts';
import { createWorkspaceRuntime } from '../workspaces/runtimeFactory.ts';
import { WorkspaceRegistry } from '../workspaces/workspaceRegistry.ts';
import { ServeOptionError, type ServeOptions } from './serveOptions.ts';

export interface ServeHandle {
  url: string;
  workspaceCwd: string;
  /** Made because the address can be reached from outside, and the operator had set none. */
  generatedToken: string | undefined;
  close: () => Promise<void>;
  /** For an exit that waits for nothing. */
  killAllSync: () => void;
}

export interface ServeSurroundings {
  log: DaemonLog;
  env: NodeJS.ProcessEnv;
  /** The program that agents run. */
  entryScript: string;
}

/** Is ready when requests are answered. */
export async function runTarnServe(
  given: ServeOptions,
  { log, env, entryScript }: ServeSurroundings,
): Promise<ServeHandle> {
  const workspaceCwd = findWorkspace(given.workspace);
  const { token, generated } = resolveRemoteServeToken(given.token, isLoopbackBind(given.hostname));
  const options = { ...given, token };
  const registry = new WorkspaceRegistry();
  const policy = await readTrustPolicy();
  const request = { workspaceCwd, policy, options, log, env, entryScript };
  registry.add(createWorkspaceRuntime({ ...request, provenance: 'boot' }), policy.revision);

  const server = createListener(options);
  const getPort = () => (server.address() as AddressInfo | null)?.port ?? 0;
  const daemon: ServeDaemon = { options, log, registry, getPort };
  server.on('request', createServeApp(daemon));
  // An upgrade passes no gate of the application.
  server.on('upgrade', (_request, socket) => socket.end('HTTP/1.1 404 Not Found\r\n\r\n'));
  await listen(server, options);

  const scheme = options.tlsCert === undefined ? 'http' : 'https';
  return {
    url: `${scheme}://${formatHostForAuthority(options.hostname)}:${getPort()}`,
    workspaceCwd,
    generatedToken: generated ? token : undefined,
    close: () => closeDaemon(daemon, server),
    killAllSync() {
      for (const { bridge } of registry.listManaged()) bridge.killAllSync();
    },
  };
}

function findWorkspace(given: string): string {
  const isFolder = statSync(given, { throwIfNoEntry: false })?.isDirectory() ?? false;
  if (!isFolder)
    throw new ServeOptionError(`There is no folder ${given}. Name one with --workspace.`);
  return canonicalizeWorkspacePath(given);
}

function createListener({ tlsCert, tlsKey }: ServeOptions): Server {
  if (tlsCert === undefined || tlsKey === undefined) return createServer();
  try {
    return createTlsServer({ cert: readFileSync(tlsCert), key: readFileSync(tlsKey) });
  } catch (error) {
    throw new ServeOptionError(`The certificate can't be used: ${getErrorMessage(error)}`);
  }
}

async function listen(server: Server, { port, hostname }: ServeOptions): Promise<void> {
  server.listen(port, hostname);
  try {
    await once(server, 'listening');
  } catch (error) {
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

/** Each step is tried, whatever has become of the one before. */
async function closeDaemon(daemon: ServeDaemon, server: Server): Promise<void> {
  const { registry, log } = daemon;
  const noteFailure = (name: string, error: unknown) =>
    log.error(`${name} did not end: ${getErrorMessage(error)}`);
  const closed = new Promise(resolve => server.close(resolve));
  const runtimes = registry.listManaged();
  for (const { generationGuard } of runtimes) generationGuard.close();
  await Promise.all(
    runtimes.map(async runtime => {
      await runtime.bridge.shutdown().catch(error => noteFailure(runtime.workspaceCwd, error));
      await endHostedServices(runtime, noteFailure);
    }),
  );
  // Streams end with their sessions; what is still open after that is given up.
  const timer = setTimeout(() => server.closeAllConnections(), FORCE_CLOSE_MS);
  server.closeIdleConnections();
  await closed;
  clearTimeout(timer);
  await endHostedServices(daemon, noteFailure);
}

const FORCE_CLOSE_MS = 2_000;
