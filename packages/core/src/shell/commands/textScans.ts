/** Small scans over shell text that need no full reading of it. */

/** `{a,b}` and `{1..5}`. Quotes are not regarded. */
export function hasShellBraceExpansion(text: string): boolean {
  let depth = 0;
  let followsDot = false;
  for (const character of text) {
    if (character === '{' || character === '}') {
      depth = character === '{' ? depth + 1 : Math.max(0, depth - 1);
      followsDot = false;
    } else if (depth > 0) {
      if (character === ',' || (character === '.' && followsDot)) return true;
      followsDot = character === '.';
    }
  }
  return false;
}

/** Just behind the first delimiter that no backslash escapes, or -1. */
export function scanDelimitedSection(script: string, start: number, delimiter: string): number {
  for (let index = start; index < script.length; index++) {
    if (script[index] === '\\') index++;
    else if (script[index] === delimiter) return index + 1;
  }
  return -1;
}

/** Where a comment begins that the shell takes for one, or -1. */
export function findUnquotedCommentStart(text: string): number {
  let quote = '';
  for (let index = 0; index < text.length; index++) {
    const character = text[index] ?? '';
    if (character === '\\' && quote !== "'") index++;
    else if (character === quote) quote = '';
    else if (quote === '' && /['"]/.test(character)) quote = character;
    else if (character === '#' && quote === '' && /^$|\s/.test(text[index - 1] ?? '')) return index;
  }
  return -1;
}

export interface QuotedMatch {
  match: RegExpExecArray | undefined;
  isDoubleQuoted: boolean;
}

/** Of two matches of one pattern the outer one counts, and if neither lies in the other, the last. */
export function pickOuterLastMatch(
  inDoubleQuotes: RegExpExecArray | undefined,
  inSingleQuotes: RegExpExecArray | undefined,
): QuotedMatch {
  const double = { match: inDoubleQuotes, isDoubleQuoted: true };
  const single = { match: inSingleQuotes, isDoubleQuoted: false };
  if (!inDoubleQuotes || !inSingleQuotes) return inDoubleQuotes ? double : single;
  if (isInside(inSingleQuotes, inDoubleQuotes)) return double;
  if (isInside(inDoubleQuotes, inSingleQuotes)) return single;
  return inDoubleQuotes.index > inSingleQuotes.index ? double : single;
}

function isInside(inner: RegExpExecArray, outer: RegExpExecArray): boolean {
  const isWithin = inner.index + inner[0].length <= outer.index + outer[0].length;
  return inner.index > outer.index && isWithin;
}
