import type { Settings } from '../../config/settingsSchema/settingsSchema.ts';
import { t } from '../../i18n/translate.ts';
import { AUTO_THEME_NAME, applyThemeSettings, themeManager } from './themeManager.ts';

/** Gives what to tell a user whose theme does not exist. */
export function applyChosenTheme(settings: Settings): string | undefined {
  if (applyThemeSettings(settings)) return undefined;
  themeManager.setActiveTheme(AUTO_THEME_NAME);
  return t('There is no theme "{{name}}". The colours follow the terminal instead.', {
    name: settings.ui?.theme ?? '',
  });
}
