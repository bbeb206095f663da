/*
 * Builds the table of texts for a language from a bundled module and, where there is one, a module
 * in the user's `locales` folder. Both imports go through `readTable`, which turns a failed import
 * or an unusable export into an `error` value, so a broken table costs a line on stderr and
 * nothing more. The merged table is kept for the life of the process, so later edits to the user's
 * module are not seen.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { resolveTarnHome } from '@tarn-code/core/config/storage/homeFolder';
import { normalizeError } from '@tarn-code/core/utils/errors/errors';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import type { LanguageCode } from './detectLanguage.ts';
import { NO_TRANSLATIONS, type TranslationDict } from './translate.ts';

export type TranslationResult =
  { translations: TranslationDict; error?: undefined } | { error: Error; translations?: undefined };

const loadedTables = new Map<LanguageCode, TranslationDict>();

/** Reads the table of a language, with the user's own texts over ours. Never fails. */
export async function loadTranslationsAsync(language: LanguageCode): Promise<TranslationDict> {
  if (language === 'en') return NO_TRANSLATIONS;
  const known = loadedTables.get(language);
  if (known) return known;
  const path = getUserLocalePath(language);
  // The user's module is looked for first, because having none is normal and should not be
  // reported. It is imported by URL, since a Windows path such as `C:\x.js` would be read as one
  // with the scheme `c:`.
  const [ours, users] = await Promise.all([
    tryImportBundledTranslations(language),
    existsSync(path) ? tryImportTranslations(pathToFileURL(path).href) : undefined,
  ]);
  for (const [what, error] of [
    [language, ours.error],
    [path, users?.error],
  ] as const) {
    if (error) writeStderrLine(`The translations of ${what} are not used: ${error.message}`);
  }
  // Spreading undefined adds nothing, so a source that failed leaves the other whole.
  const table = { ...ours.translations, ...onlyTexts(users?.translations) };
  // Stored even when a source failed: later calls neither try it again nor repeat the warning.
  loadedTables.set(language, table);
  return table;
}

/**
 * `isTranslationDict` does not look at the values, and `t` calls `replace` on them, which a number
 * does not have.
 */
function onlyTexts(table: TranslationDict = {}): TranslationDict {
  return Object.fromEntries(Object.entries(table).filter(([, text]) => typeof text === 'string'));
}

/** Only here, because such a file is run as a program. */
function getUserLocalePath(language: LanguageCode): string {
  return join(resolveTarnHome(), 'locales', `${language}.js`);
}

export function tryImportBundledTranslations(language: LanguageCode): Promise<TranslationResult> {
  return readTable(BUNDLED_TABLES[language]);
}

export function tryImportTranslations(moduleSpecifier: string): Promise<TranslationResult> {
  return readTable(() => import(moduleSpecifier));
}

/** Written out, so that each table gets into the build, in a file of its own. */
const BUNDLED_TABLES: Record<LanguageCode, () => Promise<object>> = {
  ca: () => import('./locales/ca.ts'),
  de: () => import('./locales/de.ts'),
  en: () => import('./locales/en.ts'),
  fr: () => import('./locales/fr.ts'),
  ja: () => import('./locales/ja.ts'),
  pt: () => import('./locales/pt.ts'),
  ru: () => import('./locales/ru.ts'),
  zh: () => import('./locales/zh.ts'),
  'zh-TW': () => import('./locales/zh-TW.ts'),
};

async function readTable(load: () => Promise<object>): Promise<TranslationResult> {
  try {
    const translations = getTranslationModuleExport(await load());
    if (isTranslationDict(translations)) return { translations };
    return { error: new Error('Module loaded but result is empty or invalid') };
  } catch (error) {
    // A module may throw anything, even a bare string, while the caller reads `error.message`.
    return { error: normalizeError(error) };
  }
}

function getTranslationModuleExport(module: object): unknown {
  // A CommonJS module arrives with its `module.exports` as `default`. An ES module with named
  // exports only is its own table.
  return 'default' in module ? module.default : module;
}

/**
 * An empty object is refused too, so that a module without texts is reported.
 */
function isTranslationDict(value: unknown): value is TranslationDict {
  return (
    typeof value === 'object' &&
    value !== null &&
    !Array.isArray(value) &&
    Object.keys(value).length > 0
  );
}
