/** What can be taken out of an answer by its number: code blocks and formulas. */
import { findNextInlineMath } from './inlineMath.ts';
import { closesFence, type FenceLine, isMathFence, readFenceLine } from './markdownBlocks.ts';

export interface CodeBlock {
  lang: string | null;
  content: string;
  /** Counted from 1 among all blocks. */
  index: number;
  /** Counted from 1 among those of the same language. */
  langIndex: number | null;
}

export interface NumberedText {
  content: string;
  index: number;
}

/**
 * Blocks in ts, without a language, and in ts again get the indexes 1, 2, 3 and the language
 * indexes 1, null, 2.
 */
export function parseFencedCodeBlocks(markdown: string): CodeBlock[] {
  const blocks: CodeBlock[] = [];
  const counts = new Map<string, number>();
  for (const piece of splitAnswer(markdown)) {
    if (piece.kind !== 'code') continue;
    const lang = piece.language ?? null;
    const langIndex = lang === null ? null : (counts.get(lang) ?? 0) + 1;
    if (lang !== null && langIndex !== null) counts.set(lang, langIndex);
    blocks.push({ lang, content: piece.lines.join('\n'), index: blocks.length + 1, langIndex });
  }
  return blocks;
}

export function parseLatexBlocks(markdown: string): NumberedText[] {
  // Filtered before the numbering, so text and code in between do not use up numbers.
  return splitAnswer(markdown)
    .filter(({ kind }) => kind === 'math')
    .map(({ lines }, index) => ({ content: lines.join('\n'), index: index + 1 }));
}

/**
 * Looks at text only, so a dollar sign in a code block is no formula. Each line is searched by
 * itself, while the numbers run on through the whole answer.
 */
export function parseInlineLatexExpressions(markdown: string): NumberedText[] {
  const found: string[] = [];
  for (const { kind, lines } of splitAnswer(markdown)) {
    if (kind !== 'text') continue;
    for (const line of lines) {
      let from = 0;
      for (let span = findNextInlineMath(line, from); span; span = findNextInlineMath(line, from)) {
        found.push(span.content);
        // Goes on behind the whole raw match, not just its content, so that the same span is not
        // found again.
        from = span.index + span.raw.length;
      }
    }
  }
  return found.map((content, index) => ({ content, index: index + 1 }));
}

/**
 * A text piece holds a single line. The others hold what stands between their fences, without the
 * fence lines.
 */
interface Piece {
  kind: 'text' | 'code' | 'math';
  language?: string;
  lines: string[];
}

/** Blocks that are still open at the end are none. */
function splitAnswer(markdown: string): Piece[] {
  const pieces: Piece[] = [];
  // Only code has a `fence`; an open block without one is a formula.
  let open: { piece: Piece; fence?: FenceLine } | undefined;
  for (const line of markdown.split(/\r?\n/)) {
    if (open) {
      // Each kind is closed only by its own fence, so a math fence within code is content, and the
      // other way round.
      const isEnd = open.fence ? closesFence(open.fence, line) : isMathFence(line);
      if (isEnd) {
        // Added only when it closes. The lines of a block that never does are lost to the text as
        // well.
        pieces.push(open.piece);
        open = undefined;
      } else open.piece.lines.push(line);
      continue;
    }
    const fence = readFenceLine(line);
    if (fence) {
      const { language } = fence;
      open = { piece: { kind: 'code', ...(language && { language }), lines: [] }, fence };
    } else if (isMathFence(line)) open = { piece: { kind: 'math', lines: [] } };
    else pieces.push({ kind: 'text', lines: [line] });
  }
  return pieces;
}
