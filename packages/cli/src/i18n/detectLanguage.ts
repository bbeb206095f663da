/** A language in which the interface speaks. */
export interface SupportedLanguage {
  code: LanguageCode;
  /** Language and territory, as operating systems name it. */
  id: string;
  /** The English name, which is what models are told. */
  fullName: string;
  nativeName: string;
}

export type LanguageCode = 'en' | 'ca' | 'de' | 'fr' | 'ja' | 'pt' | 'ru' | 'zh-TW' | 'zh';

export const SUPPORTED_LANGUAGES: readonly SupportedLanguage[] = [
  { code: 'en', id: 'en-US', fullName: 'English', nativeName: 'English' },
  { code: 'ca', id: 'ca-ES', fullName: 'Catalan', nativeName: 'Català' },
  { code: 'de', id: 'de-DE', fullName: 'German', nativeName: 'Deutsch' },
  { code: 'fr', id: 'fr-FR', fullName: 'French', nativeName: 'Français' },
  { code: 'ja', id: 'ja-JP', fullName: 'Japanese', nativeName: '日本語' },
  { code: 'pt', id: 'pt-BR', fullName: 'Portuguese', nativeName: 'Português' },
  { code: 'ru', id: 'ru-RU', fullName: 'Russian', nativeName: 'Русский' },
  { code: 'zh-TW', id: 'zh-TW', fullName: 'Traditional Chinese', nativeName: '繁體中文' },
  { code: 'zh', id: 'zh-CN', fullName: 'Simplified Chinese', nativeName: '简体中文' },
];

/**
 * The language to speak for what a setting or a command names. Everything but one of our codes
 * leaves the choice to the system: a project may write the setting, and a code becomes a path.
 */
export function resolveLanguage(requested?: string): LanguageCode {
  const wanted = requested?.trim().toLowerCase();
  const known = SUPPORTED_LANGUAGES.find(({ code }) => code.toLowerCase() === wanted);
  return known?.code ?? detectSystemLanguage();
}

export function detectSystemLanguage(readLocale = readRuntimeLocale): LanguageCode {
  const wanted = process.env['TARN_CODE_LANG'] || process.env['LANG'] || '';
  return resolveSupportedLanguage(wanted) ?? resolveSupportedLanguage(readLocale()) ?? 'en';
}

function readRuntimeLocale(): string {
  try {
    // Any of these classes tells it; the one for dates takes longer than all the rest of this file.
    return new Intl.PluralRules().resolvedOptions().locale;
  } catch {
    return ''; // A broken locale of the system is no reason to stop.
  }
}

/** The language that a locale such as `de_AT.UTF-8` stands for. */
export function resolveSupportedLanguage(locale: string): LanguageCode | undefined {
  const [name = ''] = locale.trim().toLowerCase().split(/[.@]/);
  const [language, ...details] = name.replaceAll('_', '-').split('-');
  if (language === 'zh') return details.some(isTraditionalChinese) ? 'zh-TW' : 'zh';
  return SUPPORTED_LANGUAGES.find(({ code }) => code === language)?.code;
}

function isTraditionalChinese(territoryOrScript: string): boolean {
  return ['tw', 'hk', 'mo', 'hant'].includes(territoryOrScript);
}

/** The English name of a locale's language, such as "German" for `de_AT.UTF-8`. */
export function getLanguageNameFromLocale(locale: string): string | undefined {
  const wanted = resolveSupportedLanguage(locale);
  return SUPPORTED_LANGUAGES.find(({ code }) => code === wanted)?.fullName;
}

/** What `general.language` may be. The names of languages are never translated. */
export function getLanguageSettingsOptions(): Array<{ value: string; label: string }> {
  return [
    { value: 'auto', label: 'Auto' },
    ...SUPPORTED_LANGUAGES.map(({ code, nativeName }) => ({ value: code, label: nativeName })),
  ];
}
