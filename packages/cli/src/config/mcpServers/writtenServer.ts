import { fingerprint } from '@tarn-code/core/mcp/mcpConfigKeys';
import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { resolveEnvVarsInObject } from '../settings/envReferences.ts';
import { type LoadedSettings, SettingScope } from '../settings/settings.ts';
import { loadProjectMcpServers } from './projectFile.ts';

/**
 * A server as its file has it. Screens show that: a reference to a variable tells more than the secret
 * that it stands for, and may be seen by others.
 */
export function getWrittenServer(
  settings: Pick<LoadedSettings, 'forScope'>,
  folder: string,
  name: string,
  server: MCPServerConfig,
): MCPServerConfig {
  const { scope } = server;
  const files =
    scope === 'project'
      ? [loadProjectMcpServers(folder).servers]
      : Object.values(SettingScope).map(
          each => settings.forScope(each).originalSettings.mcpServers ?? {},
        );
  const written = files
    .flatMap(servers => (Object.hasOwn(servers, name) ? (servers[name] ?? []) : []))
    // The name may stand for another server in another file, or on the command line.
    .find(each => fingerprint(resolveEnvVarsInObject(each)) === fingerprint(server));
  return written ? { ...written, ...(scope && { scope }) } : server;
}
