/**
 * The texts that a source file gives to `t`, as far as they stand there. In a condition such as
 * `t(isOne ? 'a file' : 'files')` that is each of its outcomes.
 */
export function findTranslationKeys(source: string): string[] {
  if (!/from '[^']*i18n\/translate(?:\.ts)?'/.test(source)) return [];
  return Array.from(source.matchAll(/(?<![\w$.])t\(/g)).flatMap(call =>
    readFirstArgument(source, call.index + call[0].length),
  );
}

function readFirstArgument(source: string, start: number): string[] {
  const keys: string[] = [];
  let depth = 0;
  let before = '(';
  TOKENS.lastIndex = start;
  for (let match = TOKENS.exec(source); match; match = TOKENS.exec(source)) {
    const [token] = match;
    if (depth === 0 && /^[,)]$/.test(token)) break;
    if (/^[([{]$/.test(token)) depth++;
    if (/^[)\]}]$/.test(token)) depth--;
    if (depth === 0 && /^['"`]/.test(token) && !token.includes('${')) {
      if (before === '+') keys.push(`${keys.pop() ?? ''}${readLiteral(token)}`);
      // What is compared is no text to show.
      else if (/^[(?:|]$/.test(before)) keys.push(readLiteral(token));
    }
    if (!token.startsWith('/')) before = token;
  }
  return keys;
}

/** Texts, comments, and every other character but white space by itself. */
const TOKENS = /'(?:[^'\\]|\\.)*'|"(?:[^"\\]|\\.)*"|`(?:[^`\\]|\\.)*`|\/\/.*|\/\*[\s\S]*?\*\/|\S/g;

function readLiteral(literal: string): string {
  return literal
    .slice(1, -1)
    .replace(
      /\\(?:u\{([\da-f]+)\}|u([\da-f]{4})|x([\da-f]{2})|([\s\S]))/gi,
      (_, braced, four, two, character) => {
        const code = braced ?? four ?? two;
        if (code) return String.fromCodePoint(Number.parseInt(code, 16));
        return SHORT_ESCAPES[character] ?? character;
      },
    );
}

const SHORT_ESCAPES: Readonly<Record<string, string>> = { n: '\n', t: '\t', r: '\r', '\n': '' };

/** What is wrong with the text of one key; nothing when it can be shown. */
export function findTranslationFault(key: string, translation?: string): string | undefined {
  if (!translation) return 'is missing';
  const wanted = placeholdersOf(key);
  const given = placeholdersOf(translation);
  return wanted === given ? undefined : `has the placeholders ${given || '(none)'}, not ${wanted}`;
}

function placeholdersOf(text: string): string {
  return [...new Set(text.match(/\{\{\w+\}\}/g))].sort().join(', ');
}
