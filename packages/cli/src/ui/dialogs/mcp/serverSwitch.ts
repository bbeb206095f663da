/** Switches a tool server on and off, in the settings and in the running session. */
import type { Config } from '@tarn-code/core/config/config';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { excludeServer, includeServer } from '../../../config/mcpServers/excludedServers.ts';
import { updateSessionMcpServers } from '../../../config/mcpServers/sessionMcpServers.ts';
import { type LoadedSettings, SettingScope } from '../../../config/settings/settings.ts';
import { t } from '../../../i18n/translate.ts';
import type { McpServerRecord } from '../../../slashCommands/shared/mcpServerRecords.ts';
import type { DialogStatus } from '../parts/DialogFrame.tsx';

export interface SwitchedSession {
  config: Config;
  settings: LoadedSettings;
}

const EXCLUDED = ['mcp', 'excluded'];
/**
 * An exclusion may stand in either scope, so enabling goes through both, while disabling writes to
 * the one it is given.
 */
const SCOPES = [SettingScope.User, SettingScope.Workspace] as const;

/**
 * Takes back what can keep the server off: the switch in its extension, the entries in the
 * settings, and the session's own list. Only then are the session's servers updated and the result
 * checked. An error on the way becomes the returned status, and the steps before it stay done.
 */
export async function enableServer(
  { config, settings }: SwitchedSession,
  { name, config: server }: McpServerRecord,
): Promise<DialogStatus> {
  try {
    const { extensionName } = server;
    if (extensionName) {
      await config.getExtensionManager()?.setMcpServerDisabled?.(extensionName, name, false);
    }
    for (const scope of SCOPES) {
      settings.changeEntry({ scope, path: EXCLUDED, change: includeServer(name) });
    }
    // The session keeps a list of its own beside the settings, so it is filtered too. Only entries
    // equal to the name go.
    config.setExcludedMcpServers(
      (config.getExcludedMcpServers() ?? []).filter(entry => entry !== name),
    );
    await updateSessionMcpServers(config, settings);
    // A pattern can still match the name after its own entries are gone. Asking the config again
    // keeps this from being reported as a success.
    if (config.isMcpServerDisabled(name)) {
      const text = t('A pattern in "mcp.excluded" still keeps {{name}} switched off.', { name });
      return { text, isError: true };
    }
    return { text: t('{{name}} is switched on.', { name }) };
  } catch (error) {
    logger.error(`Error enabling server '${name}':`, error);
    return { text: getErrorMessage(error), isError: true };
  }
}

/**
 * Changes the settings first, so that if this throws, the running session is left as it was. After
 * that the registry disables the server and the session's servers are updated.
 */
export async function disableServer(
  { config, settings }: SwitchedSession,
  { name }: McpServerRecord,
  scope: SettingScope,
): Promise<DialogStatus> {
  try {
    settings.changeEntry({ scope, path: EXCLUDED, change: excludeServer(name) });
    await config.getToolRegistry()?.disableMcpServer(name);
    await updateSessionMcpServers(config, settings);
    return { text: t('{{name}} is switched off.', { name }) };
  } catch (error) {
    logger.error(`Error disabling server '${name}':`, error);
    return { text: getErrorMessage(error), isError: true };
  }
}

const logger = createDebugLogger('MCP_DIALOG');
