import { type LanguageCode, resolveSupportedLanguage } from '../../i18n/detectLanguage.ts';
import { applyTranslations, type TranslationDict } from '../../i18n/translate.ts';

/** The first one of the browser's languages that the page speaks. */
export async function speakUsersLanguage(): Promise<void> {
  const language = navigator.languages.flatMap(name => resolveSupportedLanguage(name) ?? [])[0];
  if (!language || language === 'en') return;
  try {
    const { default: table } = await TABLES[language]();
    applyTranslations(language, table);
    document.documentElement.lang = language;
  } catch {
    // The page speaks English, then.
  }
}

/** Written out, so that the build makes a file of each. It holds the texts of the page alone. */
const TABLES: Readonly<
  Record<Exclude<LanguageCode, 'en'>, () => Promise<{ default: TranslationDict }>>
> = {
  ca: () => import('../../i18n/locales/ca.ts'),
  de: () => import('../../i18n/locales/de.ts'),
  fr: () => import('../../i18n/locales/fr.ts'),
  ja: () => import('../../i18n/locales/ja.ts'),
  pt: () => import('../../i18n/locales/pt.ts'),
  ru: () => import('../../i18n/locales/ru.ts'),
  zh: () => import('../../i18n/locales/zh.ts'),
  'zh-TW': () => import('../../i18n/locales/zh-TW.ts'),
};
