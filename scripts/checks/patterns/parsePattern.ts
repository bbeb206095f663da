/** A piece of a regular expression with its number of repetitions: a letter or class, or a group. */
export interface Part {
  min: number;
  max: number;
  /** As written: `a`, `\s`, `[^"]`. */
  atom?: string;
  alternatives?: Part[][];
}

/** Reads what a pattern can match. What matches no text of its own is left out: `^`, `\b`, `(?!x)`, `\1`. */
export function parsePattern(source: string): Part[][] {
  let at = 0;
  const readAlternatives = (): Part[][] => {
    const alternatives: Part[][] = [[]];
    while (at < source.length && source[at] !== ')') {
      if (source[at] === '|') {
        at++;
        alternatives.push([]);
        continue;
      }
      const part = readPart();
      if (part) alternatives.at(-1)?.push(part);
    }
    return alternatives;
  };

  const readPart = (): Part | undefined => {
    const opening = take(/\((?:\?(?:<?[=!]|<\w+>|[a-z]*(?:-[a-z]+)?:))?/y);
    if (opening) {
      const alternatives = readAlternatives();
      at++;
      const repeated = { ...readRepetition(), alternatives };
      // What must stand there is part of a hostile text, too.
      return opening.endsWith('!') ? undefined : repeated;
    }
    if (take(/\^|\$|\\(?:[bB1-9]|k<\w+>)/y)) {
      readRepetition();
      return undefined;
    }
    const atom = take(ATOM) ?? '';
    return { ...readRepetition(), atom };
  };

  const readRepetition = (): { min: number; max: number } => {
    const written = take(/(?:[*+?]|\{\d+(?:,\d*)?\})\??/y) ?? '{1}';
    if (!written.startsWith('{')) {
      return { min: written.startsWith('+') ? 1 : 0, max: written.startsWith('?') ? 1 : Infinity };
    }
    const [min = '', max = min] = written.replace(/[{}?]/g, '').split(',');
    return { min: Number(min), max: max === '' ? Infinity : Number(max) };
  };

  const take = (pattern: RegExp): string | undefined => {
    pattern.lastIndex = at;
    const taken = pattern.exec(source)?.[0];
    at += taken?.length ?? 0;
    return taken;
  };

  return readAlternatives();
}

const ATOM =
  /\[(?:\\.|[^\]\\])*\]|\\(?:u\{[^}]+\}|u[\da-f]{4}|x[\da-f]{2}|[pP]\{[^}]+\}|c[a-z]|.)|[\s\S]/iuy;
