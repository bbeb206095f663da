/**
 * Makes a regular expression of the platform from one as ripgrep takes it. What the platform lacks,
 * such as possessive quantifiers, fails as an invalid pattern does.
 */
export function compileSearchPattern(pattern: string, isAscii: boolean): RegExp {
  const [, modifiers = '', body = ''] = /^((?:\(\?[imsu]+\))*)(.*)$/s.exec(pattern) ?? [];
  const flags = [...'ims'].filter(flag => modifiers.includes(flag)).join('');
  return new RegExp(translate(body, isAscii ? ASCII : UNICODE), `u${flags}`);
}

/** The pattern for a text that was meant as it stands. What is escaped already stays. */
export function escapePattern(pattern: string): string {
  return pattern.replace(/\\.|[\\^$.*+?()[\]{}|]/gs, token =>
    token.length > 1 ? token : `\\${token}`,
  );
}

function translate(pattern: string, kind: Kind): string {
  let place: 'outside' | 'class start' | 'class' = 'outside';
  let previous = '';
  return pattern.replace(TOKEN, (token: string) => {
    const before = previous;
    previous = token;
    if (place === 'outside') {
      if (token === '[') place = 'class start';
      if (token === '(?P<') return '(?<';
      if (token === '{' || token === '}' || token === ']') return `\\${token}`;
      return translateEscape(token, kind.outside, /[\\^$.*+?()[\]{}|/]/);
    }
    const isFirst = place === 'class start';
    if (isFirst && token === '^' && before === '[') return token;
    place = token === ']' && !isFirst ? 'outside' : 'class';
    if (token === '[' || (token === ']' && isFirst)) return `\\${token}`;
    // Behind a set of characters it can't mean a range.
    if (token === '-' && /^(\\[wWdDsSpP]|\[:)/.test(before)) return '\\-';
    return POSIX_CLASSES[token] ?? translateEscape(token, kind.inClass, /[\\\]^-]/);
  });
}

/** Any sign may be escaped for ripgrep, but for the platform only those that have a meaning. */
function translateEscape(token: string, escapes: Escapes, meaningful: RegExp): string {
  const sign = token.slice(1);
  if (!token.startsWith('\\') || sign === '') return token;
  const known = escapes[sign];
  if (known !== undefined) return known;
  if (sign.startsWith('x{')) return `\\u${sign.slice(1)}`;
  if (/^[pP][A-Z]$/.test(sign)) return `\\${sign[0]}{${sign[1]}}`;
  return /^[A-Za-z0-9]/.test(sign) || meaningful.test(sign) ? token : sign;
}

const TOKEN = /\\(?:[pPux]\{[^}]{0,100}\}|[pP][A-Z]|.)?|\{\d+(?:,\d*)?\}|\[:[a-z]+:\]|\(\?P<|./gsu;

type Escapes = Readonly<Record<string, string>>;

interface Kind {
  outside: Escapes;
  inClass: Escapes;
}

const PLACES: Escapes = { A: '^', z: '$', Z: '$', h: '[ \\t]', a: '\\x07', e: '\\x1b' };

const ASCII: Kind = {
  outside: { ...PLACES, '<': '\\b(?=\\w)', '>': '\\b(?<=\\w)' },
  inClass: {},
};

/** For the platform only the letters from a to z belong to words, which is faster. */
const WORD_SIGNS = '\\p{Alphabetic}\\p{M}\\p{Nd}\\p{Pc}';
const WORD = `[${WORD_SIGNS}]`;
const WORD_START = `(?<!${WORD})(?=${WORD})`;
const WORD_END = `(?<=${WORD})(?!${WORD})`;

const UNICODE: Kind = {
  outside: {
    ...PLACES,
    w: WORD,
    W: `[^${WORD_SIGNS}]`,
    d: '\\p{Nd}',
    D: '\\P{Nd}',
    b: `(?:${WORD_START}|${WORD_END})`,
    B: `(?:(?<=${WORD})(?=${WORD})|(?<!${WORD})(?!${WORD}))`,
    '<': WORD_START,
    '>': WORD_END,
  },
  inClass: { w: WORD_SIGNS, d: '\\p{Nd}', D: '\\P{Nd}' },
};

const POSIX_CLASSES: Escapes = {
  '[:alnum:]': 'a-zA-Z0-9',
  '[:alpha:]': 'a-zA-Z',
  '[:blank:]': ' \\t',
  '[:digit:]': '0-9',
  '[:lower:]': 'a-z',
  '[:punct:]': '!-\\/:-@\\[-`\\{-~',
  '[:space:]': '\\s',
  '[:upper:]': 'A-Z',
  '[:word:]': '\\w',
  '[:xdigit:]': '0-9A-Fa-f',
};
