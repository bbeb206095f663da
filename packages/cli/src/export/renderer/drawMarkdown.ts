/*
 * Parses Markdown into tokens and turns them into plain page nodes, with text kept as strings and
 * never as markup. drawToken handles one token and goes back through drawTokens for what is inside
 * it, while code blocks leave this path for a diagram or for coloured code. A text that the parser
 * rejects, or whose tree is over the budget, is shown whole as it was written. The room for
 * coloured code is shared by all calls, so what was drawn earlier decides whether later code gets
 * colours.
 */
import { common, createLowlight } from 'lowlight';
import { lexer, type Token, type Tokens } from 'marked';
import { previewDiagram } from '../../diagrams/diagramPreview.ts';
import { isMarkdownTreeWithinBudget } from '../redaction/richMarkdown.ts';
import { element, type PageElement, type PageNode } from './pageNode.ts';

const DIAGRAM_WIDTH = 92;

/** What is nested too deeply for a browser stays the text that it is. */
export function drawMarkdown(text: string): PageNode[] {
  // The drawing is inside the try as well, so an error from any token also ends in the plain text
  // below, not in a half-drawn block.
  try {
    const tokens = lexer(text);
    if (isMarkdownTreeWithinBudget(tokens)) return tokens.flatMap(drawToken);
  } catch {
    // The parser itself has given up.
  }
  return [element('div.text', text)];
}

function drawTokens(tokens: readonly Token[] | undefined): PageNode[] {
  return (tokens ?? []).flatMap(drawToken);
}

const PLAIN_TAGS: Readonly<Record<string, string>> = {
  paragraph: 'p',
  strong: 'strong',
  em: 'em',
  del: 'del',
  blockquote: 'blockquote',
};

function drawToken(token: Token): PageNode[] {
  // A function, so that the children are drawn only for the kinds of token that ask for them.
  const inner = () => drawTokens((token as Tokens.Generic).tokens);
  const tag = PLAIN_TAGS[token.type];
  if (tag) return [element(tag, ...inner())];
  switch (token.type) {
    case 'space':
    case 'def':
    // The list draws it.
    case 'checkbox':
      return [];
    case 'heading':
      // One level lower than written, and never below h6: depth 1 becomes h2, and depths 5 and 6
      // both become h6.
      return [element(`h${Math.min(6, (token as Tokens.Heading).depth + 1)}`, ...inner())];
    case 'hr':
    case 'br':
      return [element(token.type)];
    case 'code':
      return [drawFence(token as Tokens.Code)];
    case 'codespan':
      return [element('code', (token as Tokens.Codespan).text)];
    case 'link':
      return [drawLink((token as Tokens.Link).href, inner())];
    case 'image':
      // Nothing is loaded from anywhere.
      return [drawLink((token as Tokens.Image).href, [(token as Tokens.Image).text || 'image'])];
    case 'list':
      return [drawList(token as Tokens.List)];
    case 'table':
      return [drawTable(token as Tokens.Table)];
    case 'text': {
      const { tokens, text } = token as Tokens.Text;
      // A text inside a list item can have tokens of its own, such as bold words. Only a text
      // without them is a leaf whose entities must be read.
      return tokens ? drawTokens(tokens) : [readEntities(text)];
    }
    case 'escape':
      return [(token as Tokens.Escape).text];
    default:
      // HTML in the source ends here, and is shown as the characters that were typed.
      return [token.raw];
  }
}

function drawList({ ordered, start, items }: Tokens.List): PageElement {
  const rows = items.map(({ tokens, task, checked }) =>
    element(
      task ? 'li.task' : 'li',
      ...(task ? [checked ? '☑ ' : '☐ '] : []),
      ...drawTokens(tokens),
    ),
  );
  const list = element(ordered ? 'ol' : 'ul', ...rows);
  // A browser counts from 1 by itself, so only another start is written down: a list from 3 gets
  // "3".
  if (ordered && typeof start === 'number' && start !== 1) list.attributes['start'] = `${start}`;
  return list;
}

function drawTable({ header, rows }: Tokens.Table): PageElement {
  const drawRow = (cells: Tokens.TableCell[], tag: string) =>
    element(
      'tr',
      ...cells.map(({ tokens, align }) =>
        element(align ? `${tag}.${align}` : tag, ...drawTokens(tokens)),
      ),
    );
  const table = element('table', drawRow(header, 'th'), ...rows.map(row => drawRow(row, 'td')));
  // A wide one scrolls by itself, and not the page.
  return element('div.table', table);
}

/** The parser gives some signs as the entities of a page. */
function readEntities(text: string): string {
  const signs: Record<string, string> = { lt: '<', gt: '>', quot: '"', '#39': "'", amp: '&' };
  // One pass only, so that "&amp;lt;" becomes "&lt;" and is not read a second time as "<".
  return text.replace(/&(lt|gt|quot|#39|amp);/g, (found, name: string) => signs[name] ?? found);
}

function drawLink(href: string, children: PageNode[]): PageNode {
  // An address of any other scheme, or a relative one, loses its link but keeps its words.
  if (!/^(?:https?:|mailto:)/i.test(href)) return element('span', ...children);
  const link = element('a', ...children);
  Object.assign(link.attributes, { href, rel: 'noreferrer noopener', target: '_blank' });
  return link;
}

function drawFence({ lang = '', text }: Tokens.Code): PageElement {
  const [language = ''] = lang.toLowerCase().split(/\s/, 1);
  return language === 'mermaid' ? drawDiagram(text) : element('pre', ...drawCode(text, language));
}

/** Not every font gives all signs the same width, and the lines must meet. */
function drawDiagram(source: string): PageElement {
  const { lines } = previewDiagram(source, DIAGRAM_WIDTH);
  // It stands in the middle of a terminal, and at the edge of a phone.
  const indents = lines.filter(line => line.trim()).map(line => line.search(/\S/));
  // Cuts the smallest indent from each line: with indents of 4 and 6, the lines keep 0 and 2.
  // Blank lines don't count, or an empty one would hold the rest in place.
  const text = lines.map(line => line.slice(Math.min(...indents))).join('\n');
  // The group in the pattern makes split keep the signs it splits at: "A→B" gives "A", "→" and
  // "B". ASCII and box-drawing lines stay together in runs.
  const pieces = text.split(/([^\x00-\x7f\u2500-\u257f])/u).filter(piece => piece !== '');
  // The second test is needed because a run can be a single box-drawing sign, as between two
  // arrows, and that lies within the first range too.
  return element(
    'pre.diagram',
    ...pieces.map(piece =>
      /^[\u2190-\u2bff]$/.test(piece) && !/[\u2500-\u257f]/.test(piece)
        ? element('span.cell', piece)
        : piece,
    ),
  );
}

const highlighter = createLowlight(common);
/** Of a whole page: each colour is an element, and a browser can't hold any number of them. */
let colouredRoom = 1_000_000;

export function drawCode(text: string, language: string): PageNode[] {
  // Code that is longer than the room left stays plain and uses none of it. After 600,000
  // characters another 600,000 get no colours, but a later 300,000 still do.
  if (!highlighter.registered(language) || text.length > colouredRoom) return [text];
  colouredRoom -= text.length;
  return highlighter.highlight(language, text).children.flatMap(fromHast);
}

interface HastNode {
  type: string;
  value?: string;
  properties?: { className?: unknown };
  children?: readonly unknown[];
}

function fromHast(given: unknown): PageNode[] {
  const { type, value = '', properties, children = [] } = given as HastNode;
  if (type === 'text') return [value];
  const { className } = properties ?? {};
  const classes = Array.isArray(className) ? className : [];
  // Only the classes of the highlighter survive, joined to the tag with dots; the element is
  // always a span.
  return [element(['span', ...classes].join('.'), ...children.flatMap(fromHast))];
}
