/*
 * Draws Markdown as a tree of page nodes. The text is checked for cost, parsed into tokens, and
 * the tokens are checked again before a recursive walk turns each into elements or strings. If a
 * check fails or something throws, the whole text is given back in a single element. Fenced code
 * is handed to the caller's `drawFence`, which travels through all levels of the walk.
 */
import { isMarkdownTooCostly } from '@tarn-code/core/utils/text/markdownCost';
import { lexer, type Token, type Tokens } from 'marked';
import { isMarkdownTreeWithinBudget } from './markdownBudget.ts';
import { element, type PageElement, type PageNode } from './pageNode.ts';

/** Code between fences: some pages colour it, others load their colours later. */
export type DrawFence = (text: string, language: string) => PageElement;

/** What is too much for a browser stays the text that it is. */
export function drawMarkdown(text: string, drawFence: DrawFence): PageNode[] {
  try {
    // The cost is checked before parsing, because for some texts the parser itself is what takes
    // too long; the second check needs the finished tokens.
    const tokens = isMarkdownTooCostly(text) ? undefined : lexer(text);
    if (tokens && isMarkdownTreeWithinBudget(tokens)) return drawTokens(tokens, drawFence);
  } catch {
    // The parser itself has given up.
  }
  return [element('div.text', text)];
}

function drawTokens(tokens: readonly Token[] | undefined, drawFence: DrawFence): PageNode[] {
  return (tokens ?? []).flatMap(token => drawToken(token, drawFence));
}

const PLAIN_TAGS: Readonly<Record<string, string>> = {
  paragraph: 'p',
  strong: 'strong',
  em: 'em',
  del: 'del',
  blockquote: 'blockquote',
};

function drawToken(token: Token, drawFence: DrawFence): PageNode[] {
  // A function, so that children are drawn only for the kinds of token that use them.
  const inner = () => drawTokens((token as Tokens.Generic).tokens, drawFence);
  const tag = PLAIN_TAGS[token.type];
  if (tag) return [element(tag, ...inner())];
  switch (token.type) {
    case 'space':
    case 'def':
    // The list draws it.
    case 'checkbox':
      return [];
    case 'heading':
      // Headings move down one level and stop at the sixth: depth 1 becomes `h2`, while 5 and 6
      // both become `h6`.
      return [element(`h${Math.min(6, (token as Tokens.Heading).depth + 1)}`, ...inner())];
    case 'hr':
    case 'br':
      return [element(token.type)];
    case 'code':
      return [drawCode(token as Tokens.Code, drawFence)];
    case 'codespan':
      return [element('code', (token as Tokens.Codespan).text)];
    case 'link':
      return [drawLink((token as Tokens.Link).href, inner())];
    case 'image':
      // Nothing is loaded from anywhere.
      return [drawLink((token as Tokens.Image).href, [(token as Tokens.Image).text || 'image'])];
    case 'list':
      return [drawList(token as Tokens.List, drawFence)];
    case 'table':
      return [drawTable(token as Tokens.Table, drawFence)];
    // A text token may have children of its own, as in list items; only one without them is drawn
    // from its text.
    case 'text': {
      const { tokens, text } = token as Tokens.Text;
      return tokens ? drawTokens(tokens, drawFence) : [readEntities(text)];
    }
    case 'escape':
      return [(token as Tokens.Escape).text];
    // Raw HTML ends up here and is given back as a string, so `<b>` shows as letters and makes no
    // element.
    default:
      return [token.raw];
  }
}

function drawList({ ordered, start, items }: Tokens.List, drawFence: DrawFence): PageElement {
  const rows = items.map(({ tokens, task, checked }) =>
    element(
      task ? 'li.task' : 'li',
      ...(task ? [checked ? '☑ ' : '☐ '] : []),
      ...drawTokens(tokens, drawFence),
    ),
  );
  const list = element(ordered ? 'ol' : 'ul', ...rows);
  // A list that starts at 3 gets `start` as '3'; one that starts at 1 needs no attribute, as that
  // is what a browser assumes.
  if (ordered && typeof start === 'number' && start !== 1) list.attributes['start'] = `${start}`;
  return list;
}

function drawTable({ header, rows }: Tokens.Table, drawFence: DrawFence): PageElement {
  const drawRow = (cells: Tokens.TableCell[], tag: string) =>
    element(
      'tr',
      ...cells.map(({ tokens, align }) =>
        element(align ? `${tag}.${align}` : tag, ...drawTokens(tokens, drawFence)),
      ),
    );
  const table = element('table', drawRow(header, 'th'), ...rows.map(row => drawRow(row, 'td')));
  // A wide one scrolls by itself, and not the page.
  return element('div.table', table);
}

/** The parser gives some signs as the entities of a page. */
function readEntities(text: string): string {
  const signs: Record<string, string> = { lt: '<', gt: '>', quot: '"', '#39': "'", amp: '&' };
  // One pass over the text, so nothing is decoded twice: `&amp;lt;` becomes `&lt;` and not `<`.
  return text.replace(/&(lt|gt|quot|#39|amp);/g, (found, name: string) => signs[name] ?? found);
}

function drawLink(href: string, children: PageNode[]): PageNode {
  // Any other scheme, and a relative address too, loses its target but keeps its text. Images come
  // through here as well.
  if (!/^(?:https?:|mailto:)/i.test(href)) return element('span', ...children);
  const link = element('a', ...children);
  Object.assign(link.attributes, { href, rel: 'noreferrer noopener', target: '_blank' });
  return link;
}

function drawCode({ lang = '', text }: Tokens.Code, drawFence: DrawFence): PageElement {
  // Only the first word after the fence counts: 'TS title=x' gives 'ts', and a fence without one
  // gives an empty string.
  const [language = ''] = lang.toLowerCase().split(/\s/, 1);
  return drawFence(text, language);
}
