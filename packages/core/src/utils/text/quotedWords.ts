/**
 * Splits at white space outside of quotes. Gives nothing when a quote stays open.
 *
 * @param hasEscapes whether a backslash lets the quote that is open stand in its text
 */
export function splitQuotedWords(text: string, hasEscapes = false): string[] | undefined {
  const words: string[] = [];
  let word = '';
  let quote = '';
  for (let index = 0; index < text.length; index++) {
    const character = text[index]!;
    if (quote) {
      if (character === quote) quote = '';
      else if (hasEscapes && character === '\\' && text[index + 1] === quote) word += text[++index];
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
  if (quote) return undefined;
  return word ? [...words, word] : words;
}
