/*
 * Reloads the extensions and answers with a summary, while keeping the refresh state of the config
 * in step: started before the work, then either cleared or marked as failed.
 */
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { t } from '../../i18n/translate.ts';
import { failWith, inform } from '../model/answers.ts';
import type { CommandAction } from '../model/slashCommand.ts';
import { formatReloadPluginsSummary, reloadPluginsRuntime } from '../shared/extensionReload.ts';

export const reload: CommandAction = async ({ services: { config }, ui }) => {
  if (!config) return failWith(t('Config not loaded.'));
  const state = config.getExtensionRefreshState();
  state.notifyExtensionsReloadStarted();
  try {
    const { reloadCommands } = ui;
    const summary = await reloadPluginsRuntime({ config, reloadCommands });
    // Reached only when the reload went through. If it throws, this is skipped and the failure is
    // marked instead.
    state.clearExtensionsChanged();
    const text = formatReloadPluginsSummary(summary);
    return inform(t('Reloaded extensions: {{summary}}', { summary: text }));
  } catch (error) {
    state.markExtensionsReloadFailed();
    return failWith(t('Reload failed: {{message}}', { message: getErrorMessage(error) }));
  }
};
