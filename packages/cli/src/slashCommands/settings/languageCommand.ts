import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { initializeLlmOutputLanguage } from '../../config/settings/outputLanguageFile.ts';
import { SettingScope } from '../../config/settings/settings.ts';
import { getLanguageSettingsOptions } from '../../i18n/detectLanguage.ts';
import { setLanguageAsync } from '../../i18n/setLanguage.ts';
import { getCurrentLanguage, t } from '../../i18n/translate.ts';
import { failWith, inform } from '../model/answers.ts';
import type { CommandAction, CommandContext, SlashCommandResult } from '../model/slashCommand.ts';
import { parseUiScopeFlags, validateUiScopeFlags } from '../shared/uiScopeFlags.ts';

export const uiLanguage: CommandAction = async (context, args) => {
  const flags = parseUiScopeFlags(args);
  const refusal = validateUiScopeFlags(context, flags);
  if (refusal) return refusal;
  const wanted = flags.remaining.trim().toLowerCase();
  if (!wanted) return inform(listLanguages());
  const language = getLanguageSettingsOptions().find(({ value }) => value.toLowerCase() === wanted);
  if (!language) {
    const problem = t('Unknown option: {{option}}', { option: flags.remaining.trim() });
    return failWith(`${problem}\n${listLanguages()}`);
  }
  return setUiLanguage(context, language.value, flags.scope);
};

function listLanguages(): string {
  return [
    t('Languages of the interface:'),
    ...getLanguageSettingsOptions().map(
      ({ value, label }) => `${value === getCurrentLanguage() ? '✓' : ' '} ${value} - ${label}`,
    ),
  ].join('\n');
}

export async function setUiLanguage(
  { services: { config, settings }, ui }: CommandContext,
  language: string,
  scope: 'User' | 'Workspace' = SettingScope.User,
): Promise<SlashCommandResult> {
  if (!config) return failWith(t('Configuration not available.'));
  const key = 'general.language';
  try {
    settings.setValue(scope, key, language, undefined, { throwOnWriteFailure: true });
  } catch (error) {
    debugLogger.warn('Failed to save language setting:', error);
    return failWith(
      t('Failed to set "{{key}}": {{error}}', { key, error: getErrorMessage(error) }),
    );
  }
  await setLanguageAsync(language);
  await ui.reloadCommands();
  const current = getLanguageSettingsOptions().find(({ value }) => value === getCurrentLanguage());
  return inform(t('UI language changed to {{lang}}', { lang: current?.label ?? language }));
}

/** In which language the model answers: any that it knows. */
export const outputLanguage: CommandAction = async ({ services: { config, settings } }, args) => {
  const language = args.trim();
  const key = 'general.outputLanguage';
  if (!language) {
    const current = settings.merged.general?.outputLanguage ?? 'auto';
    return inform(t('The model answers in: {{language}}', { language: current }));
  }
  if (!config) return failWith(t('Configuration not available.'));
  try {
    settings.setValue(SettingScope.User, key, language, undefined, { throwOnWriteFailure: true });
    initializeLlmOutputLanguage(language, { force: true });
    // The model gets the language with its instructions.
    await config.refreshHierarchicalMemory();
    await config.getLlmClient()?.refreshSystemInstruction();
  } catch (error) {
    return failWith(
      t('Failed to set "{{key}}": {{error}}', { key, error: getErrorMessage(error) }),
    );
  }
  return inform(t('The model answers in: {{language}}', { language }));
};

const debugLogger = createDebugLogger('LANGUAGE');
