/** Code blocks that a page would draw as pictures, and which of them stay so. */

import { isMarkdownTooCostly } from '@tarn-code/core/utils/text/markdownCost';
import { Lexer, type Token } from 'marked';
import { isMarkdownTreeWithinBudget, walkMarkdown } from '../../richText/markdownBudget.ts';

export const MARKDOWN_COMPLEXITY_FALLBACK = '[Markdown omitted: too complex]';
const MAX_LANGUAGE_LENGTH = 32;
const RICH_LANGUAGES: ReadonlySet<string> = new Set([
  'mermaid',
  'vega',
  'vega-lite',
  'echarts',
  'chart',
  'plantuml',
  'dot',
  'graphviz',
  'svg',
]);

export interface Replacement {
  start: number;
  end: number;
  value: string;
}

export function transformRichMarkdownTasks(
  text: string,
  keepTask: (language: string) => boolean,
  onComplexity: () => void,
): string {
  if (!/`{3}|~{3}/.test(text)) return text;
  const tree = parse(text);
  if (!tree) {
    onComplexity();
    return MARKDOWN_COMPLEXITY_FALLBACK;
  }
  const replacements: Replacement[] = [];
  let place = 0;
  walkMarkdown(tree, ({ type, lang, raw }) => {
    if (type !== 'code' || typeof raw !== 'string') return;
    const [opening = ''] = raw.trimStart().split('\n', 1);
    const start = text.indexOf(opening, place);
    if (start < 0) return;
    place = start + opening.length;
    const [language = ''] = String(lang ?? '').split(/\s/, 1);
    if (!RICH_LANGUAGES.has(language.toLowerCase()) || keepTask(language)) return;
    const replacement = demoteFence(text, start, language);
    if (replacement) replacements.push(replacement);
  });
  return applyReplacements(text, replacements);
}

/** Nothing for a text that would keep its reader busy for too long. */
function parse(text: string): Token[] | undefined {
  if (isMarkdownTooCostly(text)) return undefined;
  try {
    const tree = new Lexer().lex(text);
    return isMarkdownTreeWithinBudget(tree) ? tree : undefined;
  } catch {
    return undefined;
  }
}

/** Keeps the source in sight, with a note of what it was. */
export function demoteFence(
  text: string,
  start: number,
  language: string,
): Replacement | undefined {
  const [line = ''] = text.slice(start).split(/[\r\n]/, 1);
  const [, fence, rest] = /^(`{3,}|~{3,})[ \t]*[^\s`~]+(.*)/.exec(line) ?? [];
  if (fence === undefined || rest === undefined) return undefined;
  const note = ` [source fallback: ${language.slice(0, MAX_LANGUAGE_LENGTH)}]`;
  return { start, end: start + line.length, value: `${fence}text${rest}${note}` };
}

/** From the last to the first. Of two that overlap only the later one counts. */
export function applyReplacements(text: string, replacements: readonly Replacement[]): string {
  let result = text;
  let limit = Number.POSITIVE_INFINITY;
  for (const { start, end, value } of [...replacements].sort((a, b) => b.start - a.start)) {
    if (end > limit) continue;
    result = result.slice(0, start) + value + result.slice(end);
    limit = start;
  }
  return result;
}
