import type { LanguageCode } from './detectLanguage.ts';

/** From the English text, placeholders included, to the text of one language. */
export type TranslationDict = Readonly<Record<string, string>>;

/** English needs none: its texts are the keys. */
export const NO_TRANSLATIONS: TranslationDict = {};

/**
 * The text to show for an English text, with its `{{name}}` placeholders filled in. Call it when the
 * text is shown, not when a file loads: the language is set later, and may change.
 */
export function t(key: string, params: Readonly<Record<string, string>> = {}): string {
  // Texts from outside are looked up too, and one of them may be "constructor".
  const text = Object.hasOwn(current.translations, key) ? current.translations[key] : undefined;
  return (text ?? key).replace(PLACEHOLDER, (placeholder, name: string) =>
    Object.hasOwn(params, name) ? (params[name] ?? placeholder) : placeholder,
  );
}

const PLACEHOLDER = /\{\{(\w+)\}\}/g;

let current: { language: LanguageCode; translations: TranslationDict } = {
  language: 'en',
  translations: NO_TRANSLATIONS,
};

export function getCurrentLanguage(): LanguageCode {
  return current.language;
}

/** Whoever has loaded a table puts it to use here. Programs do that by `setLanguageAsync`. */
export function applyTranslations(language: LanguageCode, translations: TranslationDict): void {
  current = { language, translations };
}
