/*
 * Removes a server from the settings of one scope, then the OAuth credentials stored under its
 * name. Only that scope's own entries are searched, so a server known from elsewhere is reported
 * as not found. If writing the settings throws, the credentials stay.
 */
import { writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import { loadCommandSettings } from '../commandSettings.ts';
import { failCommand, readScope, writeServer } from './settingsServers.ts';

export async function removeMcpServer(name: string, { scope }: { scope: string }): Promise<void> {
  try {
    const settings = loadCommandSettings();
    const settingScope = readScope(scope);
    const servers = settings.forScope(settingScope).originalSettings.mcpServers ?? {};
    if (!Object.hasOwn(servers, name)) {
      writeStdoutLine(`Server "${name}" not found in ${scope} settings.`);
      process.exitCode = 1;
      return;
    }
    writeServer(settings, settingScope, name, undefined);
    await deleteTokens(name);
    writeStdoutLine(`Server "${name}" removed from ${scope} settings.`);
  } catch (error) {
    failCommand(error);
  }
}

/** There mostly are none. */
async function deleteTokens(name: string): Promise<void> {
  const { MCPOAuthTokenStorage } = await import('@tarn-code/core/mcp/oauth/mcpOAuthTokenStorage');
  // A failed deletion is ignored: the settings have already changed, so the removal still counts.
  await new MCPOAuthTokenStorage().deleteCredentials(name).catch(() => {});
}
