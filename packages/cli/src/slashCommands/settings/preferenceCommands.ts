import {
  describeStyleSources,
  loadOutputStyleCatalog,
} from '@tarn-code/core/engine/outputStyles/styleCatalog';
import { EDITOR_TYPES } from '@tarn-code/core/ide/externalEditors';
import { t } from '../../i18n/translate.ts';
import { failWith, inform } from '../model/answers.ts';
import type { CommandAction } from '../model/slashCommand.ts';
import { saveSetting } from '../shared/saveSetting.ts';
import { refuseUnknownTheme } from '../shared/themeChoice.ts';

export const theme: CommandAction = async (context, args) => {
  const { config, settings } = context.services;
  const name = args.trim();
  if (context.executionMode === 'interactive') {
    return { type: 'dialog', dialog: 'theme', parameters: name ? { name } : {} };
  }
  if (!name || !config) return inform(`${t('Theme')}: ${settings.merged.ui?.theme ?? 'auto'}`);
  const problem = await refuseUnknownTheme(settings.merged, name);
  if (problem !== undefined) return failWith(problem);
  await saveSetting(context, config, 'ui.theme', name);
  return inform(`${t('Theme')}: ${name}`);
};

export const editor: CommandAction = async (context, args) => {
  const { config, settings } = context.services;
  const name = args.trim().toLowerCase();
  if (!name) {
    if (context.executionMode === 'interactive') return { type: 'dialog', dialog: 'editor' };
    const inUse = settings.merged.general?.preferredEditor || t('not set');
    return inform(`${t('Preferred editor')}: ${inUse}`);
  }
  const type = EDITOR_TYPES.find(each => each === name);
  if (!type || !config) {
    const choices = EDITOR_TYPES.join(', ');
    return failWith(t('Choose one of these: {{choices}}', { choices }));
  }
  await saveSetting(context, config, 'general.preferredEditor', type);
  return inform(`${t('Preferred editor')}: ${type}`);
};

export const outputStyle: CommandAction = async (context, args) => {
  const { config } = context.services;
  const name = args.trim();
  if (!name && context.executionMode === 'interactive') {
    return { type: 'dialog', dialog: 'output-style' };
  }
  if (!config) return failWith(t('The session is still starting.'));
  if (!name) return inform(`${t('Output style')}: ${config.getOutputStyleName()}`);
  const styles = await loadOutputStyleCatalog(describeStyleSources(config));
  const style = styles.find(each => each.name.toLowerCase() === name.toLowerCase());
  if (!style) {
    const choices = styles.map(each => each.name).join(', ');
    return failWith(t('Choose one of these: {{choices}}', { choices }));
  }
  await saveSetting(context, config, 'general.outputStyle', style.name);
  return inform(`${t('Output style')}: ${style.name}`);
};

export const vim: CommandAction = async context => {
  const { config, settings } = context.services;
  if (!config) return failWith(t('The session is still starting.'));
  const isOn = !settings.merged.general?.vimMode;
  await saveSetting(context, config, 'general.vimMode', isOn);
  return inform(isOn ? t('Vim mode is on.') : t('Vim mode is off.'));
};
