// What the theme dialog offers. Both interfaces use these functions.
import { t } from '../../../i18n/translate.ts';
import type { Theme } from '../../themes/theme.ts';
import { AUTO_THEME_NAME } from '../../themes/themeManager.ts';

/**
 * `value` is what gets stored, so it stays untranslated, while the other texts are for display.
 */
export interface ThemeItem {
  key: string;
  label: string;
  /** As it is stored. */
  value: string;
  themeNameDisplay: string;
  themeTypeDisplay: string;
}

/**
 * The automatic choice comes first, then the built-in themes, then the custom ones in the order
 * given.
 */
export function buildThemeItems(
  builtInThemes: ReadonlyArray<Pick<Theme, 'name' | 'type'>>,
  customThemeNames: readonly string[],
): ThemeItem[] {
  // A named theme shows its name as it is. Only the type is made for display: `dark` becomes
  // `Dark`.
  const toItem = (name: string, themeTypeDisplay: string): ThemeItem => ({
    key: name,
    label: name,
    value: name,
    themeNameDisplay: name,
    themeTypeDisplay,
  });
  return [
    {
      key: AUTO_THEME_NAME,
      value: AUTO_THEME_NAME,
      label: t('Auto (detect terminal theme)'),
      themeNameDisplay: t('Auto'),
      themeTypeDisplay: t('Auto'),
    },
    ...builtInThemes.map(({ name, type }) =>
      toItem(name, type.charAt(0).toUpperCase() + type.slice(1)),
    ),
    ...customThemeNames.map(name => toItem(name, t('Custom'))),
  ];
}
