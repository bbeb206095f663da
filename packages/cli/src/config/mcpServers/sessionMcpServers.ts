import { ApprovalMode } from '@tarn-code/core/config/approvalMode';
import type { Config } from '@tarn-code/core/config/config';
import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { isFromProject } from '@tarn-code/core/mcp/serverAdmission';
import { resolveEnvVarsInObject } from '../settings/envReferences.ts';
import type { LoadedSettings } from '../settings/settings.ts';
import { assembleMcpServers, getDeclaredServers } from './assembleMcpServers.ts';
import { type McpGating, mcpGatingEqual, recomputeMcpGating } from './mcpGating.ts';

type Servers = Record<string, MCPServerConfig>;

export interface SessionMcpServers extends McpGating {
  servers: Servers;
}

export interface SessionMcpOptions {
  cwd: string;
  /** Given on the command line. */
  cliServers: Servers;
  /** Only those: the modes that leave out whatever was configured. */
  isRestricted?: boolean | undefined;
  isYolo?: boolean;
}

/** What a session begins with. */
export function readSessionMcpServers(
  settings: LoadedSettings,
  { cwd, cliServers, isRestricted, isYolo = false }: SessionMcpOptions,
): SessionMcpServers {
  const servers = isRestricted
    ? cliServers
    : assembleMcpServers(getDeclaredServers(settings), cwd, cliServers);
  const gating = recomputeMcpGating(settings.merged, servers, cwd, undefined, isYolo);
  const own = settings.user.settings.mcpServers ?? {};
  return { ...gating, servers: markReplacements(resolveProjectReferences(servers), own) };
}

/** After a change of settings or approvals. Done when the connections have followed. */
export async function updateSessionMcpServers(
  config: Config,
  settings: LoadedSettings,
  cwd: string = config.getTargetDir(),
): Promise<void> {
  const { servers, ...gating } = readSessionMcpServers(settings, {
    cwd,
    cliServers: config.topTierMcpServers,
    isRestricted: config.isSafeMode() || config.getBareMode(),
    isYolo: config.getApprovalMode() === ApprovalMode.YOLO,
  });
  const { allowedMcpServers, excludedMcpServers, mcpServersPendingApproval } = config;
  const current: McpGating = {
    allowed: allowedMcpServers && [...allowedMcpServers],
    excluded: excludedMcpServers && [...excludedMcpServers],
    pending: [...mcpServersPendingApproval],
  };
  if (!mcpGatingEqual(current, gating)) {
    config.allowedMcpServers = gating.allowed;
    config.excludedMcpServers = gating.excluded;
    config.mcpServersPendingApproval = new Set(gating.pending);
  }
  await config.reinitializeMcpServers(servers);
}

/** What the user allows a server is not meant for another that a project gives the same name. */
function markReplacements(servers: Servers, own: Servers): Servers {
  return Object.fromEntries(
    Object.entries(servers).map(([name, server]) => {
      const replacesOwn = isFromProject(server) && Object.hasOwn(own, name);
      return [name, replacesOwn ? { ...server, replacesOwn } : server];
    }),
  );
}

/** The user's settings come with their variables filled in, what has to be approved does not. */
function resolveProjectReferences(servers: Servers): Servers {
  return Object.fromEntries(
    Object.entries(servers).map(([name, server]) => [
      name,
      isFromProject(server) ? resolveEnvVarsInObject(server) : server,
    ]),
  );
}
