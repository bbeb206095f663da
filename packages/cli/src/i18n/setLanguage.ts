import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import { resolveLanguage, SUPPORTED_LANGUAGES } from './detectLanguage.ts';
import { loadTranslations, loadTranslationsAsync } from './loadTranslations.ts';
import { applyTranslations, NO_TRANSLATIONS } from './translate.ts';

/**
 * Speaks another language from now on: one of our codes, while "auto" or nothing asks the system.
 * Of two calls the later one counts, and both wait for it: what is translated next is in its language.
 */
export function setLanguageAsync(requested?: string): Promise<void> {
  const language = resolveLanguage(requested);
  const change: Promise<void> = loadTranslationsAsync(language).then(translations => {
    if (latestChange !== change) return latestChange;
    applyTranslations(language, translations);
  });
  latestChange = change;
  return change;
}

let latestChange: Promise<void> | undefined;

/** The same at once, for callers that can't wait. Only finds tables that were loaded before. */
export function setLanguage(requested?: string): void {
  const language = resolveLanguage(requested);
  latestChange = undefined;
  const translations = loadTranslations(language);
  applyTranslations(language, translations);
  if (language !== 'en' && translations === NO_TRANSLATIONS) {
    writeStderrLine(
      `Language file for ${language} requires async loading. Use setLanguageAsync() instead, or call initializeI18n() first.`,
    );
  }
}

/** Loads every table, for hosts that change the language later without waiting. */
export async function initializeI18n(): Promise<void> {
  await Promise.all(SUPPORTED_LANGUAGES.map(({ code }) => loadTranslationsAsync(code)));
}
