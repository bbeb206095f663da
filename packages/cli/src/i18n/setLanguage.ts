import { resolveLanguage } from './detectLanguage.ts';
import { loadTranslationsAsync } from './loadTranslations.ts';
import { applyTranslations } from './translate.ts';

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
