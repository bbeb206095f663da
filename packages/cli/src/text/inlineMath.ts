/** A piece of a line between single dollar signs. */
export interface InlineMathSpan {
  content: string;
  /** Where the opening dollar sign stands. */
  index: number;
  /** The content with both dollar signs. */
  raw: string;
}

export type InlineToken =
  { kind: 'markup'; match: RegExpExecArray } | { kind: 'math'; span: InlineMathSpan };

/** Longer formulas are rather a price somewhere and another price later. */
export const INLINE_MATH_MAX_CHARS = 500;

/**
 * The matches of the (global) markup pattern and the formulas of a text, in order and never
 * overlapping: whatever begins first hides the other one.
 */
export function* mergeInlineMathMatches(
  text: string,
  markupPattern: RegExp,
  inlineMathEnabled = true,
): Generator<InlineToken> {
  // A copy, because a pattern remembers its position and others use it between two tokens.
  const matches = text.matchAll(new RegExp(markupPattern));
  let match = matches.next().value;
  let span = inlineMathEnabled ? findNextInlineMath(text) : undefined;
  let cursor = 0;
  while (match || span) {
    if (match && match.index < cursor) {
      match = matches.next().value;
    } else if (span && span.index < cursor) {
      span = findNextInlineMath(text, cursor);
    } else if (match && (!span || match.index <= span.index)) {
      yield { kind: 'markup', match };
      cursor = match.index + match[0].length;
      match = matches.next().value;
    } else if (span) {
      yield { kind: 'math', span };
      cursor = span.index + span.raw.length;
      span = findNextInlineMath(text, cursor);
    }
  }
}

/** The first formula whose opening dollar sign stands at `from` or behind it. */
export function findNextInlineMath(text: string, from = 0): InlineMathSpan | undefined {
  for (let index = text.indexOf('$', from); index >= 0; index = text.indexOf('$', index + 1)) {
    const span = readInlineMathSpan(text, index);
    if (span) return span;
  }
  return undefined;
}

/** The formula that begins at `index`. Amounts of money and doubled dollar signs are none. */
export function readInlineMathSpan(text: string, index: number): InlineMathSpan | undefined {
  if (!isUnescapedDollarAt(text, index)) return undefined;
  if (WORD_CHARACTER.test(text[index - 1] ?? '') || isUnescapedDollarAt(text, index - 1)) {
    return undefined;
  }
  const start = index + 1;
  if (start >= text.length || /[\s\d$]/.test(text[start] ?? '')) return undefined;

  let end = start;
  while (end < text.length && text[end] !== '\n' && !isUnescapedDollarAt(text, end)) {
    if (end - start >= INLINE_MATH_MAX_CHARS) return undefined;
    end++;
  }
  if (text[end] !== '$') return undefined;
  const content = text.slice(start, end);
  if (/\s$/.test(content) || /[\w$]/.test(text[end + 1] ?? '')) return undefined;
  return { content, index, raw: text.slice(index, end + 1) };
}

const WORD_CHARACTER = /\w/;

function isUnescapedDollarAt(text: string, index: number): boolean {
  if (text[index] !== '$') return false;
  let backslashes = 0;
  while (text[index - 1 - backslashes] === '\\') backslashes++;
  return backslashes % 2 === 0;
}
