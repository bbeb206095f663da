/*
 * Checks how locales lead to languages, how texts are looked up and filled in, and how tables are
 * loaded, merged and switched. Each test has an empty home folder and newly imported modules,
 * because the current language and the loaded tables are module state. `detectLanguage.ts` can be
 * imported once for all, since it keeps no state and reads the environment on each call.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  detectSystemLanguage,
  getLanguageNameFromLocale,
  resolveSupportedLanguage,
} from './detectLanguage.ts';

let home: string;
let translate: typeof import('./translate.ts') & typeof import('./setLanguage.ts');

beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), 'tarn-'));
  vi.stubEnv('TARN_HOME', home);
  // Pins what a fallback to the system gives, whatever the machine speaks; the test with `../x`
  // relies on it.
  vi.stubEnv('TARN_CODE_LANG', 'fr');
  // Tables and the current language belong to the process.
  vi.resetModules();
  // Both are imported after the same reset and so share one `translate.ts`: what
  // `setLanguageAsync` applies is what `t` reads.
  translate = { ...(await import('./translate.ts')), ...(await import('./setLanguage.ts')) };
});

afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  rmSync(home, { recursive: true });
});

// `de_AT.UTF-8@euro` is cut at the dot to `de_at`, and of that only `de` counts. For Chinese a
// later part can decide: `hant` makes `zh-Hant-CN` traditional in spite of its territory.
test.each([
  ['de', 'de'],
  ['de_AT.UTF-8@euro', 'de'],
  ['PT-br', 'pt'],
  ['zh_CN.UTF-8', 'zh'],
  ['zh-Hant-CN', 'zh-TW'],
  ['zh_HK', 'zh-TW'],
  ['C.UTF-8', undefined],
  ['POSIX', undefined],
  ['', undefined],
])('the locale %s stands for %s', (locale, language) => {
  expect(resolveSupportedLanguage(locale)).toBe(language);
});

test('only the first variable that is set counts, then the locale of the runtime', () => {
  const detect = (own: string, system: string, runtime: string) => {
    vi.stubEnv('TARN_CODE_LANG', own);
    vi.stubEnv('LANG', system);
    return detectSystemLanguage(() => runtime);
  };
  expect(detect('de', 'fr_FR', 'ja')).toBe('de');
  expect(detect('', 'fr_FR', 'ja')).toBe('fr');
  expect(detect('', 'sv_SE', 'ja')).toBe('ja');
  // A variable that is set hides the next one even when it names no language of ours: after `xx`
  // comes the runtime, not `fr_FR`.
  expect(detect('xx', 'fr_FR', 'ja-JP')).toBe('ja');
  expect(detect('', '', 'sv')).toBe('en');
  expect(detect('', '', '')).toBe('en');
});

test('a language has an English name for models', () => {
  expect(getLanguageNameFromLocale('zh_HK')).toBe('Traditional Chinese');
  expect(getLanguageNameFromLocale('sv_SE')).toBeUndefined();
});

test('texts follow the language, and values are inserted as they are', async () => {
  const { t, setLanguageAsync, getCurrentLanguage } = translate;
  await setLanguageAsync('DE');
  expect(getCurrentLanguage()).toBe('de');
  // In a replacement string `$&` would insert the placeholder again. `t` replaces by a function,
  // whose result is taken literally.
  expect(t('Deleted: "{{name}}"', { name: '$& $1' })).toBe('Gelöscht: "$& $1"');
  expect(t('No {{such}} text: {{value}}', { value: 'a' })).toBe('No {{such}} text: a');
  // Each object inherits a `constructor`, so a lookup without the check for own keys would find a
  // function.
  expect(t('constructor')).toBe('constructor');
  await setLanguageAsync('en');
  expect(t('Unknown')).toBe('Unknown');
});

test("the user's texts lie over ours", async () => {
  mkdirSync(join(home, 'locales'));
  writeFileSync(
    join(home, 'locales', 'de.js'),
    'module.exports = { Unknown: "Nie gehört", Model: 1 };',
  );
  await translate.setLanguageAsync('de');
  expect(translate.t('Unknown')).toBe('Nie gehört');
  expect(translate.t('Session')).toBe('Sitzung');
  // The number in the user's table is dropped before the merge, so it does not hide our text.
  expect(translate.t('Model')).toBe('Modell');
});

test('what is no language of ours leads to no file', async () => {
  mkdirSync(join(home, 'locales'));
  // Joined to the `locales` folder, `../x` would lead to exactly this module. The global would
  // show that it was run, even if its texts were not used.
  writeFileSync(join(home, 'x.js'), 'globalThis.wasLoaded = true; module.exports = { a: "b" };');
  await translate.setLanguageAsync('../x');
  expect(translate.getCurrentLanguage()).toBe('fr');
  expect(globalThis).not.toHaveProperty('wasLoaded');
});

test('of two switches the later one counts', async () => {
  // Not awaited, so that both changes are under way at once. When the Russian table arrives, its
  // change is no longer the latest and is not applied.
  const first = translate.setLanguageAsync('ru');
  await translate.setLanguageAsync('en');
  await first;
  expect(translate.getCurrentLanguage()).toBe('en');
});

test.each([
  ['export default { a: "b" };', { translations: { a: 'b' } }],
  ['export const a = "b";', { translations: expect.objectContaining({ a: 'b' }) }],
  ['export default {};', { error: new Error('Module loaded but result is empty or invalid') }],
  ['export default ["a"];', { error: new Error('Module loaded but result is empty or invalid') }],
  ['throw "no table";', { error: new Error('no table') }],
])('the module %s', async (code, result) => {
  const { tryImportTranslations } = await import('./loadTranslations.ts');
  // The name repeats but the folder is new for each case, so no import is answered from the cache
  // of an earlier one.
  const file = join(home, 'table.mjs');
  writeFileSync(file, code);
  expect(await tryImportTranslations(pathToFileURL(file).href)).toEqual(result);
});
