// Every text that the program shows has to be there in each of its languages. Also writes the table
// of the English texts, which is what a new language starts from.
//   node scripts/runTs.mjs scripts/checks/checkTranslations.ts [--missing <language>]
import { execFileSync } from 'node:child_process';
import { SUPPORTED_LANGUAGES } from '@tarn-code/cli/i18n/detectLanguage';
import { tryImportBundledTranslations } from '@tarn-code/cli/i18n/loadTranslations';
import { replaceFile } from '../build/freshness.mjs';
import { mustTranslateKeys } from './mustTranslateKeys.ts';
import { readSources } from './projectSources.ts';
import { findTranslationFault, findTranslationKeys } from './translationKeys.ts';

const ENGLISH_TABLE = 'packages/cli/src/i18n/locales/en.ts';

const texts = readSources()
  .filter(({ file }) => !/\.test\.tsx?$/.test(file))
  .map(({ text }) => text);
const keys = [...new Set([...mustTranslateKeys, ...texts.flatMap(findTranslationKeys)])];
// The order matters: `writeEnglishTable` compares it with the order of the keys in the existing
// table.
keys.sort();

const option = process.argv.indexOf('--missing');
// This branch prints lines to paste into a table. It neither writes the English table nor sets an
// exit code for faults.
if (option >= 0) {
  const faults = await findFaults(process.argv[option + 1] ?? '');
  for (const { key } of faults) console.log(`  ${JSON.stringify(key)}: '',`);
} else {
  await writeEnglishTable();
  for (const { code } of SUPPORTED_LANGUAGES) {
    for (const { key, fault } of await findFaults(code)) {
      console.error(`${code}: ${JSON.stringify(key)} ${fault}.`);
      // The loop goes on after a fault, so one run reports those of all languages.
      process.exitCode = 1;
    }
  }
  if (process.exitCode) {
    console.error('\nAdd the texts to packages/cli/src/i18n/locales/<language>.ts.');
  }
}

async function findFaults(language: string): Promise<Array<{ key: string; fault: string }>> {
  const code = SUPPORTED_LANGUAGES.find(each => each.code === language)?.code;
  if (!code) throw new Error(`There is no language "${language}".`);
  // Its table is written from the keys themselves.
  if (code === 'en') return [];
  // Without translations the empty default applies, and every key is judged as having no text.
  const { translations = {} } = await tryImportBundledTranslations(code);
  return keys.flatMap(key => {
    // A plain lookup would find inherited members of the object for a key such as `constructor`.
    const text = Object.hasOwn(translations, key) ? translations[key] : undefined;
    const fault = findTranslationFault(key, text);
    return fault ? [{ key, fault }] : [];
  });
}

async function writeEnglishTable(): Promise<void> {
  const { translations = {} } = await tryImportBundledTranslations('en');
  // Only keys and their order are compared, not the texts. The separator keeps `['a b']` and
  // `['a', 'b']` apart, which a space would not.
  const isUpToDate = keys.join('\0') === Object.keys(translations).join('\0');
  if (isUpToDate) return;
  const table = JSON.stringify(Object.fromEntries(keys.map(key => [key, key])), null, 2);
  // Biome reads the table from stdin and takes the kind of file from the path. If it fails,
  // `execFileSync` throws before the old table is replaced.
  const formatted = execFileSync(
    process.execPath,
    ['node_modules/@biomejs/biome/bin/biome', 'format', `--stdin-file-path=${ENGLISH_TABLE}`],
    { input: `export default ${table};\n`, encoding: 'utf8' },
  );
  replaceFile(ENGLISH_TABLE, formatted);
}
