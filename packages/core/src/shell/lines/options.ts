import { isOptionToken } from '../commands/commandWrappers.ts';

/** An option as the program reads it: `-nC src` is `-n`, and `-C` with the value `src`. */
export interface ReadOption {
  name: string;
  value?: string;
  /** Which word holds the value, or else the option. */
  index: number;
}

/** The options that begin at `start`, and where they end. `withValue` lists those that take a value. */
export function readOptions(
  words: readonly string[],
  start: number,
  withValue: ReadonlySet<string>,
): { options: ReadOption[]; end: number } {
  const options: ReadOption[] = [];
  let index = start;
  const takeNext = (name: string) => {
    index++;
    const value = words[index];
    options.push({ name, index, ...(value !== undefined && { value }) });
  };
  for (; isOptionToken(words[index]); index++) {
    const word = words[index]!;
    if (word === '--') return { options, end: index + 1 };
    if (word.startsWith('--')) {
      const [, name = word, value] = /^(--[^=]+)=(.*)$/s.exec(word) ?? [];
      if (value !== undefined) options.push({ name, value, index });
      else if (withValue.has(name)) takeNext(name);
      else options.push({ name, index });
      continue;
    }
    for (let position = 1; position < word.length; position++) {
      const name = `-${word[position]}`;
      if (!withValue.has(name)) {
        options.push({ name, index });
        continue;
      }
      const value = word.slice(position + 1);
      if (value) options.push({ name, value, index });
      else takeNext(name);
      break;
    }
  }
  return { options, end: Math.min(index, words.length) };
}
