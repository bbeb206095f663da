/** What the commands for tool servers do alike. */
import { mcpTransportOf } from '@tarn-code/core/mcp/mcpConfigKeys';
import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeMultilineForDisplay } from '@tarn-code/core/utils/text/sanitizeText';
import { hideCredentials } from '../../config/mcpServers/hiddenCredentials.ts';
import { type LoadedSettings, SettingScope } from '../../config/settings/settings.ts';
import { redactArguments } from '../../text/redactedArguments.ts';

export function readScope(scope: string): 'User' | 'Workspace' {
  return scope === 'user' ? SettingScope.User : SettingScope.Workspace;
}

/** Without a server, the one of this name goes. Those that other commands write at the same moment stay. */
export function writeServer(
  settings: LoadedSettings,
  scope: 'User' | 'Workspace',
  name: string,
  server: MCPServerConfig | undefined,
): void {
  if (scope === SettingScope.Workspace && !settings.workspaceSettingsActive) {
    throw new Error('This folder has no settings of its own. Use --scope user.');
  }
  settings.changeEntry({ scope, path: ['mcpServers', name], change: () => server });
}

/** For lists that people copy into chats and bug reports. */
export function describeServer(server: MCPServerConfig): string {
  const { httpUrl, url, tcp, command = '', args = [] } = server;
  const address = httpUrl ?? url ?? tcp;
  const shown = address
    ? hideCredentials(address)
    : hideCredentials([command, ...args].join(' '), [command, ...redactArguments(args)].join(' '));
  return `${shown} (${mcpTransportOf(server)})`;
}

export function failCommand(error: unknown): void {
  writeStderrLine(sanitizeMultilineForDisplay(getErrorMessage(error)));
  process.exitCode = 1;
}
