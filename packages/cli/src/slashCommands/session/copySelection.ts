/*
 * Turns the words behind the command into a choice: which answer, and which part of its markdown.
 * The parsers supply numbered blocks, and the selectors here pick one by number, or the last
 * without one. Their results keep three cases apart that the caller relies on: a selection, `null`
 * for a part that isn't there, and `undefined` when the words ask for no such part.
 */
import {
  type NumberedText,
  parseFencedCodeBlocks,
  parseInlineLatexExpressions,
  parseLatexBlocks,
} from '../../text/answerBlocks.ts';

/** `null`: it was asked for, and the answer has none. */
export type Selection = { content: string; label: string } | null;

/** "2 ts 1" means the second newest answer. */
export function parseLeadingMessageIndex(args: string): {
  messageIndex: number | null;
  subArgs: string;
} {
  const trimmed = args.trim();
  // The digits must end at white space or at the end, so "2nd" is no number. Just one space is
  // used up: "2  ts 1" leaves " ts 1".
  const [, digits, rest = ''] = /^(\d+)(?:\s([\s\S]*))?$/.exec(trimmed) ?? [];
  if (digits === undefined) return { messageIndex: null, subArgs: trimmed === '' ? '' : args };
  return { messageIndex: Number(digits), subArgs: rest };
}

/** Nothing when the words don't ask for a formula. */
export function selectLatexBlock(markdown: string, args: string): Selection | undefined {
  const [first = '', ...words] = splitWords(args);
  const kind = first.toLowerCase();
  if (kind === 'inline-latex') return selectInlineLatexExpression(markdown, words);
  if (kind !== 'latex' && kind !== 'math') return undefined;
  const inline = words.findIndex(word => word.toLowerCase() === 'inline');
  // "inline" may stand at any place among the words and is taken out, so "math inline 1" leaves
  // only "1".
  if (inline >= 0) return selectInlineLatexExpression(markdown, words.toSpliced(inline, 1));
  return pick(parseLatexBlocks(markdown), words, 'LaTeX block');
}

export function selectInlineLatexExpression(markdown: string, words: readonly string[]): Selection {
  return pick(parseInlineLatexExpressions(markdown), words, 'Inline LaTeX expression');
}

/** Nothing when there are no words: the whole answer is meant. */
export function selectCodeBlock(markdown: string, args: string): Selection | undefined {
  const words = splitWords(args);
  if (words.length === 0) return undefined;
  const selectors = words[0]?.toLowerCase() === 'code' ? words.slice(1) : words;
  // The last number and the last other word win, in whichever order they come: "py 2" and "2 py"
  // mean the same.
  const wanted = selectors.findLast(isNumber);
  const language = selectors
    .findLast(word => !isNumber(word) && word.toLowerCase() !== 'code')
    ?.toLowerCase();
  const blocks = parseFencedCodeBlocks(markdown).filter(
    ({ lang }) => language === undefined || lang === language,
  );
  // A number counts within the language when one is named, else over all blocks. With blocks py,
  // js, py, "py 2" is the third block, and "2" the js one.
  const block =
    wanted === undefined
      ? blocks.at(-1)
      : blocks.find(it => (language === undefined ? it.index : it.langIndex) === Number(wanted));
  if (!block) return null;
  const number = language === undefined ? block.index : block.langIndex;
  // The label repeats how the block was chosen, as in "Code block py 2", or "Code block 3" without
  // a language.
  return {
    content: block.content,
    label: ['Code block', language, number].filter(Boolean).join(' '),
  };
}

function pick(texts: readonly NumberedText[], words: readonly string[], name: string): Selection {
  const wanted = words.findLast(isNumber);
  // A number that doesn't exist gives `null` and does not fall back to the last one.
  const found =
    wanted === undefined ? texts.at(-1) : texts.find(({ index }) => index === Number(wanted));
  return found ? { content: found.content, label: `${name} ${found.index}` } : null;
}

function splitWords(text: string): string[] {
  return text.split(/\s+/).filter(Boolean);
}

function isNumber(word: string): boolean {
  return /^\d+$/.test(word);
}
