import { readSources } from './projectSources.ts';
import { findTranslationKeys } from './translationKeys.ts';

/** The texts that the page in the browser shows. Its build takes no others along. */
export function listPageTexts(): string[] {
  return readSources('packages/cli/src/webShell').flatMap(({ text }) => findTranslationKeys(text));
}
