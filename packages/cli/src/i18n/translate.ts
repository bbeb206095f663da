import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import { type LanguageCode, resolveLanguage, SUPPORTED_LANGUAGES } from './detectLanguage.ts';
import {
  loadTranslations,
  loadTranslationsAsync,
  NO_TRANSLATIONS,
  type TranslationDict,
} from './loadTranslations.ts';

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

/**
 * Speaks another language from now on: one of our codes, while "auto" or nothing asks the system.
 * Of two calls the later one counts, and both wait for it: what is translated next is in its language.
 */
export function setLanguageAsync(requested?: string): Promise<void> {
  const language = resolveLanguage(requested);
  const change: Promise<void> = loadTranslationsAsync(language).then(translations => {
    if (latestChange !== change) return latestChange;
    current = { language, translations };
  });
  latestChange = change;
  return change;
}

let latestChange: Promise<void> | undefined;

/** The same at once, for callers that can't wait. Only finds tables that were loaded before. */
export function setLanguage(requested?: string): void {
  const language = resolveLanguage(requested);
  latestChange = undefined;
  current = { language, translations: loadTranslations(language) };
  if (language !== 'en' && current.translations === NO_TRANSLATIONS) {
    writeStderrLine(
      `Language file for ${language} requires async loading. Use setLanguageAsync() instead, or call initializeI18n() first.`,
    );
  }
}

/** Loads every table, for hosts that change the language later without waiting. */
export async function initializeI18n(): Promise<void> {
  await Promise.all(SUPPORTED_LANGUAGES.map(({ code }) => loadTranslationsAsync(code)));
}
