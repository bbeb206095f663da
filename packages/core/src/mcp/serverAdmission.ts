/** Which of the configured tool servers a session connects, and why not the others. */
import { resolve } from 'node:path';
import type { Config } from '../config/config.ts';
import { mayRunProjectCode } from '../config/trustVerdict.ts';
import { namesPlaceOfCode, takesCodeOf } from '../shell/commands/codeOfFolder.ts';
import { getRealPath, isSubpath } from '../utils/paths/paths.ts';
import { quoteForShell } from '../utils/process/processRunner.ts';
import type { MCPServerConfig } from './mcpServerConfig.ts';

export interface AdmissionConfig extends AdmissionValues {
  getActiveExtensions(): ReadonlyArray<{ name: string; path: string }>;
}

type AdmissionValues = Pick<
  Config,
  | 'getMcpServers'
  | 'getMergedMcpServers'
  | 'getMcpServerUnavailableReason'
  | 'isMcpServerDisabled'
  | 'isMcpServerPendingApproval'
  | 'isTrustedFolder'
  | 'isDistrustedFolder'
  | 'getTargetDir'
  | 'topTierMcpServers'
>;

export function getWantedMcpServers(config: AdmissionConfig): Record<string, MCPServerConfig> {
  return Object.fromEntries(
    Object.entries(config.getMcpServers()).filter(
      ([name]) => describeSkippedConnectionReason(config, name) === undefined,
    ),
  );
}

/** The first reason that applies; nothing for a server that is to be connected. */
export function describeSkippedConnectionReason(
  config: AdmissionConfig,
  name: string,
): string | undefined {
  const reason = config.getMcpServerUnavailableReason(name);
  if (reason === 'excluded') return 'server is excluded in settings (mcp.excluded)';
  if (reason === 'not_allowed') return 'server is not in the mcp.allowed list';
  if (config.isMcpServerDisabled(name)) return 'server is disabled in settings';
  if (config.isMcpServerPendingApproval(name)) return 'server is pending approval (.mcp.json)';
  return describeMissingTrust(config, name);
}

/** Why the folder in which the session works keeps a server from starting. */
export function describeMissingTrust(config: AdmissionConfig, name: string): string | undefined {
  if (isStoppedByTrust(config, name)) return 'workspace folder is not trusted';
  return mayRunFolder(config, name) ? MAY_RUN_FOLDER : undefined;
}

/** Servers that would be connected if only the user had trusted the folder. */
export function findServersNeedingTrust(config: AdmissionConfig): string[] {
  return Object.keys(config.getMcpServers()).filter(
    name => describeSkippedConnectionReason(config, name) === MAY_RUN_FOLDER,
  );
}

const MAY_RUN_FOLDER = 'it may run programs of this folder, which you have not trusted yet';

/** A server of the user's own such as `npx -y x` takes the `x` of the project, if that has brought one. */
function mayRunFolder(config: AdmissionConfig, name: string): boolean {
  const server = config.getMcpServers()[name] ?? {};
  if (!server.command || mayRunProjectCode(config.isTrustedFolder())) return false;
  const project = config.getTargetDir();
  const { command = '', args = [], cwd = '.', env = {} } = nameWorkspace(config, server);
  const folder = resolve(project, cwd);
  if (!isSubpath(getRealPath(project), getRealPath(folder))) return false;
  const line = [command, ...args].map(quoteForShell).join(' ');
  const isForFolder = Object.hasOwn(config.topTierMcpServers, name);
  return (
    (!isForFolder && Object.entries(env).some(namesPlaceOfCode)) ||
    takesCodeOf(folder, line, isForFolder)
  );
}

/**
 * The author of an extension knows no folder but by the variable `${workspacePath}`. Filled in, it looks like a program
 * that the user has chosen himself.
 */
function nameWorkspace(config: AdmissionConfig, server: MCPServerConfig): MCPServerConfig {
  const { extensionName, command = '', args = [], env = {} } = server;
  const owner = config.getActiveExtensions().find(({ name }) => name === extensionName);
  if (!owner) return server;
  const project = config.getTargetDir();
  const write = (text: string) =>
    text.includes(owner.path) ? text : text.replaceAll(project, () => '.');
  const written = {
    command: write(command),
    args: args.map(write),
    env: Object.fromEntries(Object.entries(env).map(([name, value]) => [name, write(value)])),
  };
  const isNamed = JSON.stringify(written) !== JSON.stringify({ command, args, env });
  return isNamed ? { ...server, ...written, cwd: project } : server;
}

/**
 * Even a server of the user's own reads files of the folder that it starts in. Servers that come with
 * a project wait until its user has said yes to the folder.
 */
function isStoppedByTrust(config: AdmissionConfig, name: string): boolean {
  if (config.isDistrustedFolder()) return true;
  const server = config.getMergedMcpServers()[name];
  const isForeign = server !== undefined && isFromProject(server);
  return isForeign && !mayRunProjectCode(config.isTrustedFolder());
}

/** Whether a file of the repository declares the server. */
export function isFromProject({ scope }: MCPServerConfig): boolean {
  return scope === 'project' || scope === 'workspace';
}

/** A project or extension that brings a server can't say that it is to be trusted: only the user can. */
export function withoutForeignTrust(server: MCPServerConfig): MCPServerConfig {
  if (!server.trust || (!isFromProject(server) && !server.extensionName)) return server;
  const { trust: _, ...rest } = server;
  return rest;
}
