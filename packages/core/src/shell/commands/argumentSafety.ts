export interface ArgumentSafety {
  isSafe: boolean;
  /** One label for each kind of shell syntax in the text. */
  dangerousPatterns: string[];
}

/** Looks for shell syntax in a text that is meant to be arguments. Quotes don't excuse any. */
export function checkArgumentSafety(text: string): ArgumentSafety {
  const found = DANGEROUS_PATTERNS.filter(([pattern]) => pattern.test(text));
  return { isSafe: found.length === 0, dangerousPatterns: found.map(([, label]) => label) };
}

const DANGEROUS_PATTERNS: readonly (readonly [RegExp, string])[] = [
  [/\$\(/, '$() command substitution'],
  [/`/, 'backtick command substitution'],
  [/<\(/, '<() process substitution'],
  [/>\(/, '>() process substitution'],
  [/;/, '; command separator'],
  [/\|/, '| pipe'],
  [/&&/, '&& AND operator'],
  [/\|\|/, '|| OR operator'],
  [/ &|& /, '& background operator'],
  [/>\s|\d>/, '> output redirection'],
  [/<\s|\d</, '< input redirection'],
];
