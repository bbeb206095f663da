/** Which tool servers have asked for a sign-in. For the whole process. */
import { fingerprint } from '../mcpConfigKeys.ts';
import type { MCPServerConfig } from '../mcpServerConfig.ts';

export const mcpServerOAuthRequirements = new Set<string>();
/** Recovery key to the last challenge, empty when there was none. */
export const mcpServerOAuthChallenges = new Map<string, string>();
/** Grows whenever a requirement is cleared: an answer to an older request says nothing any more. */
export const mcpServerOAuthProbeVersions = new Map<string, number>();
/** By the server's name, as long as any of its configurations needs it. */
export const mcpServerRequiresOAuth = new Map<string, true>();

/** Each configuration of a name has a record of its own. */
export function getRecoveryKey(server: string, config: MCPServerConfig): string {
  return `${server}\0${fingerprint(config)}`;
}

export function setMcpOAuthRequirement(
  server: string,
  config: MCPServerConfig,
  challenge?: string,
): void {
  const key = getRecoveryKey(server, config);
  mcpServerOAuthRequirements.add(key);
  mcpServerOAuthChallenges.set(key, challenge ?? mcpServerOAuthChallenges.get(key) ?? '');
  mcpServerRequiresOAuth.set(server, true);
}

export function clearMcpOAuthRequirement(server: string, config: MCPServerConfig): void {
  const key = getRecoveryKey(server, config);
  mcpServerOAuthProbeVersions.set(key, getProbeVersion(server, config) + 1);
  mcpServerOAuthRequirements.delete(key);
  mcpServerOAuthChallenges.delete(key);
  const isStillRequired = [...mcpServerOAuthRequirements].some(it => it.startsWith(`${server}\0`));
  if (!isStillRequired) mcpServerRequiresOAuth.delete(server);
}

export function getProbeVersion(server: string, config: MCPServerConfig): number {
  return mcpServerOAuthProbeVersions.get(getRecoveryKey(server, config)) ?? 0;
}
