/** The command by which a language server is started, and what it gets from its user. */
import path from 'node:path';
import { createDebugLogger } from '../log/debugLogger.ts';
import { isLoaderEnvKey, scrubChildEnvironment } from '../runtime/envKeys.ts';
import { getRealPath, isSubpath } from '../utils/paths/paths.ts';
import { realpathNearestExisting } from '../utils/paths/symlinks.ts';
import type { LspServerConfig } from './lspTypes.ts';

export interface LaunchContext {
  workspaceRoot: string;
  requireTrustedWorkspace: boolean;
  isTrusted: boolean;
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

export function resolveServerCommand({ command = '', workspaceFolder }: LspServerConfig): string {
  return isWrittenAsPath(command) ? path.resolve(workspaceFolder, command) : command;
}

function isWrittenAsPath(command: string): boolean {
  return command.includes('/') || command.includes(path.sep);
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

const log = createDebugLogger('LSP');
