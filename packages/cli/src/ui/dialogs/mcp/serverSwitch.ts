/** Switches a tool server on and off, in the settings and in the running session. */
import type { Config } from '@tarn-code/core/config/config';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { matchesAnyServerPattern } from '@tarn-code/core/mcp/mcpServerConfig';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { updateSessionMcpServers } from '../../../config/mcpServers/sessionMcpServers.ts';
import { type LoadedSettings, SettingScope } from '../../../config/settings/settings.ts';
import { t } from '../../../i18n/translate.ts';
import type { McpServerRecord } from '../../../slashCommands/shared/mcpServerRecords.ts';
import type { DialogStatus } from '../parts/DialogFrame.tsx';

export interface SwitchedSession {
  config: Config;
  settings: LoadedSettings;
}

const SCOPES = [SettingScope.User, SettingScope.Workspace] as const;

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
      const excluded = readExcluded(settings, scope);
      if (!excluded.includes(name)) continue;
      writeExcluded(
        settings,
        scope,
        excluded.filter(entry => entry !== name),
      );
    }
    config.setExcludedMcpServers(
      (config.getExcludedMcpServers() ?? []).filter(entry => entry !== name),
    );
    await updateSessionMcpServers(config, settings);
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

export async function disableServer(
  { config, settings }: SwitchedSession,
  { name }: McpServerRecord,
  scope: SettingScope,
): Promise<DialogStatus> {
  try {
    const excluded = readExcluded(settings, scope);
    if (!matchesAnyServerPattern(name, excluded)) {
      writeExcluded(settings, scope, [...excluded, name]);
    }
    await config.getToolRegistry()?.disableMcpServer(name);
    await updateSessionMcpServers(config, settings);
    return { text: t('{{name}} is switched off.', { name }) };
  } catch (error) {
    logger.error(`Error disabling server '${name}':`, error);
    return { text: getErrorMessage(error), isError: true };
  }
}

/** As the file has it by now: other sessions write too. */
function readExcluded(settings: LoadedSettings, scope: SettingScope): readonly string[] {
  settings.reloadScopeFromDisk(scope);
  return settings.forScope(scope).originalSettings.mcp?.excluded ?? [];
}

function writeExcluded(
  settings: LoadedSettings,
  scope: SettingScope,
  excluded: readonly string[],
): void {
  settings.setValue(scope, 'mcp.excluded', excluded, undefined, { throwOnWriteFailure: true });
}

const logger = createDebugLogger('MCP_DIALOG');
