/*
 * Checks a theme name against the automatic choice and the themes known to the manager. A known
 * name gives nothing; otherwise the answer is a text that lists the choices.
 */
import type { Settings } from '../../config/settingsSchema/settingsSchema.ts';
import { t } from '../../i18n/translate.ts';

/** Gives the names to choose from when there is no such theme. */
export async function refuseUnknownTheme(
  settings: Settings,
  name: string,
): Promise<string | undefined> {
  const { AUTO_THEME_NAME, themeManager } = await import('../../ui/themes/themeManager.ts');
  // Has to come before the lookup and the list, as the custom names are read from the manager.
  themeManager.loadCustomThemes(settings.ui?.customThemes);
  if (name === AUTO_THEME_NAME || themeManager.findThemeByName(name)) return undefined;
  const names = themeManager.availableThemes.map(each => each.name);
  const choices = [AUTO_THEME_NAME, ...names, ...themeManager.customThemes.keys()].join(', ');
  return t('Choose one of these: {{choices}}', { choices });
}
