import { t } from '../../i18n/translate.ts';

/** Splits at white space outside of quotes. A backslash only escapes the quote that is open. */
export function tokenizeArgs(args: string): string[] {
  const words: string[] = [];
  let word = '';
  let quote = '';
  for (let index = 0; index < args.length; index++) {
    const character = args[index]!;
    if (quote) {
      if (character === quote) quote = '';
      else if (character === '\\' && args[index + 1] === quote) word += args[++index];
      else word += character;
    } else if (character === '"' || character === "'") {
      quote = character;
    } else if (!/\s/.test(character)) {
      word += character;
    } else if (word) {
      words.push(word);
      word = '';
    }
  }
  if (quote) throw new Error(t('Unclosed quote in arguments.'));
  return word ? [...words, word] : words;
}
