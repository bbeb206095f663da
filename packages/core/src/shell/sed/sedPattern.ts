/** Translates patterns of `sed`, and refuses those that would match something else here. */
import type { SedEditInfo } from './sedCommand.ts';

/**
 * Whether the emulation gives exactly what `sed` gives. Pass the file's text as soon as it is known:
 * some patterns work on some texts only.
 */
export function canCompileSedPattern(edit: SedEditInfo, content = ''): boolean {
  try {
    const pattern = toEnginePattern(edit);
    new RegExp(pattern, 'g');
    const groups = countCapturingGroups(pattern);
    return (
      !hasForeignBrackets(edit) &&
      !hasForeignSyntax(pattern) &&
      !(edit.extendedRegex ? false : MISPLACED_ANCHOR.test(edit.pattern)) &&
      !hasReplacementBackrefBeyondCaptures(edit.replacement, groups) &&
      !readsTextDifferently(pattern, content)
    );
  } catch {
    return false;
  }
}

/** Here the engine counts in halves of a character, and knows letters of English only. */
function readsTextDifferently(pattern: string, content: string): boolean {
  if (/[\u{10000}-\u{10ffff}]/u.test(content)) return true;
  const bare = pattern.replace(/\\[^wWbBsS]/g, '');
  if (/\./.test(bare) && /[\r\u2028\u2029]/.test(content)) return true;
  return /[^\0-\x7f]/.test(content) && /\\[wWbBsS]|(?:^|\])[^[\]]*\[[^\]]*.-[^\]]/.test(bare);
}

/** In a basic pattern an anchor also counts at the edge of a group; the translation knows no groups. */
const MISPLACED_ANCHOR = /\\\(\^|\$\\\)/;

/** The pattern in the dialect of `RegExp`. */
export function toEnginePattern({ pattern, extendedRegex }: SedEditInfo): string {
  const source = pattern.replace(/\\(.)/gs, (pair, next) => (next === '/' ? '/' : pair));
  if (extendedRegex) return source;
  let result = '';
  let inBrackets = false;
  for (let index = 0; index < source.length; index++) {
    const character = source[index]!;
    if (inBrackets) {
      if (character === ']') inBrackets = false;
      result += character === '\\' ? '\\\\' : character;
    } else if (character === '[') {
      inBrackets = true;
      result += character;
    } else if (character === '\\' && index + 1 < source.length) {
      const next = source[++index]!;
      result += BASIC_OPERATORS.includes(next) ? next : `\\${next}`;
    } else {
      const isText =
        BASIC_OPERATORS.includes(character) ||
        (character === '^' && index > 0) ||
        (character === '$' && index < source.length - 1);
      result += isText ? `\\${character}` : character;
    }
  }
  return result;
}

/** Operators only behind a backslash. */
const BASIC_OPERATORS = '+?|(){}';

function hasForeignBrackets({ pattern, extendedRegex }: SedEditInfo): boolean {
  return readBrackets(pattern.replaceAll('\\/', '/')).some(bracket => {
    const isSpecial = /^\[\^?\]|\[[:.=]/.test(bracket);
    // A backslash is text there, but `sed` still reads `[\n]` as a line break.
    return isSpecial || (extendedRegex ? bracket.includes('\\') : /\\[a-z\]]/i.test(bracket));
  });
}

function readBrackets(pattern: string): string[] {
  return [...pattern.matchAll(/\\.|(\[\^?\]?[^\]]*\]?)/gs)].flatMap(match => match[1] ?? []);
}

function hasForeignSyntax(pattern: string): boolean {
  for (let index = 0; index < pattern.length; index++) {
    const character = pattern[index];
    if (character === '\\') {
      // Letters and signs that mean something else here, or nothing. A reference to a group that is
      // still open is an error for `sed`, and empty here.
      if (
        /[a-zA-Z\d<>`']/.test(pattern[index + 1] ?? '') &&
        !/[ntwWsSbB]/.test(pattern[index + 1]!)
      ) {
        return true;
      }
      index++;
    } else if (character === '[') {
      index = skipBracket(pattern, index);
    } else if (
      character === '|' ||
      pattern.startsWith('(?', index) ||
      (character === '{' && getRegexQuantifierEnd(pattern, index) === undefined)
    ) {
      // Of several alternatives `sed` takes the longest, the engine the first. A brace that repeats
      // nothing is an error for `sed`, and text here.
      return true;
    }
    const quantifierEnd = getRegexQuantifierEnd(pattern, index + 1);
    if (quantifierEnd === undefined) continue;
    // A repeated group may take for ever, or stop earlier than in `sed`; `a+?` is lazy only here.
    const isEscaped = pattern[index - 1] === '\\';
    if (character === ')' && !isEscaped) return true;
    if (getRegexQuantifierEnd(pattern, quantifierEnd) !== undefined) return true;
  }
  return false;
}

function skipBracket(pattern: string, start: number): number {
  let index = start + 1;
  while (index < pattern.length && pattern[index] !== ']') index += pattern[index] === '\\' ? 2 : 1;
  return index;
}

export function countCapturingGroups(pattern: string): number {
  let groups = 0;
  for (let index = 0; index < pattern.length; index++) {
    if (pattern[index] === '\\') index++;
    else if (pattern[index] === '[') index = skipBracket(pattern, index);
    else if (pattern[index] === '(' && pattern[index + 1] !== '?') groups++;
  }
  return groups;
}

export function hasReplacementBackrefBeyondCaptures(replacement: string, groups: number): boolean {
  const references = replacement.match(/\\./gs) ?? [];
  return references.some(([, digit = '']) => /[1-9]/.test(digit) && Number(digit) > groups);
}

/** Just behind the quantifier that starts here. */
export function getRegexQuantifierEnd(pattern: string, index: number): number | undefined {
  const length = /^(?:[*+?]|\{\d+(?:,\d*)?\})/.exec(pattern.slice(index))?.[0].length;
  return length === undefined ? undefined : index + length;
}
