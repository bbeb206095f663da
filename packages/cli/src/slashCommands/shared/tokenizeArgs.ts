import { splitQuotedWords } from '@tarn-code/core/utils/text/quotedWords';
import { t } from '../../i18n/translate.ts';

/** Splits at white space outside of quotes. A backslash only escapes the quote that is open. */
export function tokenizeArgs(args: string): string[] {
  const words = splitQuotedWords(args, true);
  if (!words) throw new Error(t('Unclosed quote in arguments.'));
  return words;
}
