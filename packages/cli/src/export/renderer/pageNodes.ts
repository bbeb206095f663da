/** Decides what the page shows, as plain data: no text can become anything but text. */
import { common, createLowlight } from 'lowlight';
import { lexer, type Token, type Tokens } from 'marked';
import { previewDiagram } from '../../diagrams/diagramPreview.ts';
import type {
  ExportBlock,
  ExportDocument,
  FileDiff,
  ToolBlock,
  ToolInput,
} from '../document/documentTypes.ts';
import { describeToolInput } from '../view/describeToolInput.ts';

/**
 * A string is text to be shown as it is; whatever needs a tag or an attribute has to be an
 * element.
 */
export type PageNode = string | PageElement;

/**
 * Plain data without any tie to a browser, so whoever builds the page must set the attributes and
 * add the children in this order.
 */
export interface PageElement {
  tag: string;
  attributes: Record<string, string>;
  children: PageNode[];
}

/**
 * The classes come before the children, so an element without classes but with children needs an
 * empty string there. Left out, the first text would become the class and vanish from the page.
 */
function element(tag: string, classes = '', ...children: PageNode[]): PageElement {
  return { tag, attributes: classes ? { class: classes } : {}, children };
}

/**
 * Puts the header first, then a warning if the session is not complete, then one element for each
 * block in the order of the document.
 */
export function drawPage({ blocks, metadata }: ExportDocument): PageNode[] {
  const { repository = 'Session', branch, model, startedAt, totalTokens } = metadata;
  // Facts that are missing or empty are filtered out before joining, so no separator is left with
  // nothing beside it. Zero tokens count as missing.
  const facts = [
    ...[branch, model, startedAt && new Date(startedAt).toLocaleString()],
    totalTokens ? `${totalTokens.toLocaleString()} tokens` : undefined,
  ];
  // Chosen for every session but shown only for an incomplete one. Being cut short takes
  // precedence over details that were left out.
  const loss = metadata.truncated
    ? 'This session was too long: its end or some long texts are missing.'
    : 'Links, folders or other private details were left out of this page.';
  return [
    element(
      'header',
      '',
      element('h1', '', repository),
      element('p', '', facts.filter(Boolean).join(' · ')),
    ),
    ...(metadata.complete ? [] : [element('section', 'warning', loss)]),
  ].concat(blocks.map(drawBlock));
}

/**
 * Each kind gives exactly one element, so the blocks and the sections of the page stay in step.
 * Long matter such as thoughts and tool calls goes into details, which a browser shows closed
 * until the reader opens them.
 */
export function drawBlock(block: ExportBlock): PageElement {
  switch (block.kind) {
    case 'assistant':
      return element('section', 'assistant', ...drawMarkdown(block.text));
    case 'thinking':
      return element(
        'details',
        'tool',
        element('summary', '', 'Thoughts'),
        element('section', 'thinking', block.text),
      );
    case 'user':
    case 'notice':
    case 'gap':
      return element('section', block.kind, block.text);
    case 'image':
      return element('section', 'image', drawPicture(block));
    case 'shell':
      // Trimmed after joining, so that a command without output leaves no empty line: "$ ls" and
      // an empty output give just "$ ls".
      return element(
        'section',
        '',
        element('pre', '', `$ ${block.command}\n${block.output}`.trimEnd()),
      );
    case 'permission':
      // The outcome stands in the summary and can be read without opening the details. What was
      // asked for, input and diffs, is inside.
      return element(
        'details',
        'tool failed',
        element('summary', '', `${firstLine(block.title)} (${OUTCOMES[block.outcome]})`),
        ...drawInput(block.input),
        ...(block.diffs ?? []).map(drawDiff),
      );
    case 'plan': {
      const entries = block.plan.entries.map(({ content, status }) =>
        element('li', status, `${SIGNS[status]} ${content}`),
      );
      return element('section', '', element('ul', 'plan', ...entries));
    }
    case 'tool':
      return drawTool(block);
  }
}

const OUTCOMES = {
  ...{ approved: 'allowed', rejected: 'refused', cancelled: 'cancelled' },
  ...{ expired: 'not answered in time', resolved: 'answered' },
} as const;

/**
 * Gives an element only for data of one of four image types, and otherwise the label as text. The
 * type is tested from start to end, so nothing more can slip into the data URL through it.
 */
function drawPicture({ label, mimeType, data }: Extract<ExportBlock, { kind: 'image' }>): PageNode {
  if (!data || !/^image\/(?:png|jpeg|webp|gif)$/.test(mimeType ?? '')) return `🖼 ${label}`;
  const picture = element('img');
  picture.attributes = { src: `data:${mimeType};base64,${data}`, alt: label };
  return picture;
}

/**
 * An array, so that a call without input adds nothing when it is spread among the children.
 */
function drawInput(input: ToolInput | undefined): PageNode[] {
  if (!input) return [];
  return [element('pre', '', describeToolInput(input).join('\n'))];
}

/**
 * Blanks at the start are kept, so a text that begins with a line break has an empty first line.
 */
function firstLine(text: string): string {
  return text.split('\n', 1)[0] ?? '';
}

const SIGNS = { pending: '☐', in_progress: '◐', completed: '☑' } as const;

function drawTool({ title, status, input, diffs = [], result }: ToolBlock): PageElement {
  // A result has either a text or a summary, and the text is preferred. The value can also be
  // undefined, false or empty, and then no element is made for it below.
  const text = result && ('text' in result ? result.text : 'summary' in result && result.summary);
  return element(
    'details',
    `tool ${status}`,
    element('summary', '', firstLine(title)),
    ...drawInput(input),
    ...diffs.map(drawDiff),
    ...(text ? [element('pre', '', text)] : []),
  );
}

function drawDiff({ path, patch }: FileDiff): PageElement {
  // The first sign of a line decides its class: "+a" is added, "-a" removed, "@@ -1 +1 @@" a
  // place, and a line that begins with a space has none. The split takes the line breaks away, so
  // each span has to be shown as a line of its own. An empty line gets a space so that its span is
  // not empty.
  const lines = patch
    .split('\n')
    .map(line => element('span', LINE_CLASSES[line[0] ?? ''] ?? '', line || ' '));
  return element('pre', 'diff', element('strong', '', path), ...lines);
}

const LINE_CLASSES: Readonly<Record<string, string>> = {
  '+': 'added',
  '-': 'removed',
  '@': 'place',
};

export function drawMarkdown(text: string): PageNode[] {
  // Flattened, because one token can give no node, as a blank space does, or several, as a text
  // with tokens inside does.
  return lexer(text).flatMap(drawToken);
}

function drawTokens(tokens: readonly Token[] | undefined): PageNode[] {
  // Tokens without children have no list at all, which counts as an empty one.
  return (tokens ?? []).flatMap(drawToken);
}

/**
 * Tokens that need nothing but a tag around their children. A type listed here never reaches the
 * switch in drawToken.
 */
const PLAIN_TAGS: Readonly<Record<string, string>> = {
  ...{ paragraph: 'p', strong: 'strong', em: 'em', del: 'del', blockquote: 'blockquote' },
};

function drawToken(token: Token): PageNode[] {
  const inner = () => drawTokens((token as Tokens.Generic).tokens);
  const tag = PLAIN_TAGS[token.type];
  if (tag) return [element(tag, '', ...inner())];
  switch (token.type) {
    case 'space':
    case 'def':
      return [];
    case 'heading':
      // Moved down by one, since the h1 is the name of the repository: depth 1 becomes h2, and
      // depth 6 stays at h6.
      return [element(`h${Math.min(6, (token as Tokens.Heading).depth + 1)}`, '', ...inner())];
    case 'hr':
    case 'br':
      return [element(token.type)];
    case 'code':
      return [drawCode(token as Tokens.Code)];
    case 'codespan':
      return [element('code', '', (token as Tokens.Codespan).text)];
    case 'link':
      return [drawLink((token as Tokens.Link).href, inner())];
    case 'image':
      // Nothing is loaded from anywhere.
      return [drawLink((token as Tokens.Image).href, [(token as Tokens.Image).text || 'image'])];
    case 'list': {
      const { ordered, items } = token as Tokens.List;
      // The box of a task is a sign in the text and not an input, so a reader can't change it.
      const rows = items.map(({ tokens, task, checked }) =>
        element('li', '', ...(task ? [checked ? '☑ ' : '☐ '] : []), ...drawTokens(tokens)),
      );
      return [element(ordered ? 'ol' : 'ul', '', ...rows)];
    }
    case 'table': {
      const { header, rows } = token as Tokens.Table;
      // Draws one row, and serves the header and the body alike; only the tag of the cells
      // differs.
      const draw = (cells: Tokens.TableCell[], cell: string) =>
        element('tr', '', ...cells.map(({ tokens }) => element(cell, '', ...drawTokens(tokens))));
      return [element('table', '', draw(header, 'th'), ...rows.map(row => draw(row, 'td')))];
    }
    case 'text': {
      const { tokens, text } = token as Tokens.Text;
      // A text that holds tokens is drawn through them, or its bold words and links would show as
      // source. Only a leaf has its entities read.
      return tokens ? drawTokens(tokens) : [readEntities(text)];
    }
    case 'escape':
      return [(token as Tokens.Escape).text];
    default:
      // Any kind not named above, HTML included, appears as its source and so remains text.
      return [token.raw];
  }
}

/** The parser gives some signs as the entities of a page. */
function readEntities(text: string): string {
  const signs: Record<string, string> = { lt: '<', gt: '>', quot: '"', '#39': "'", amp: '&' };
  // All signs are replaced in one pass. Done one after another, "&amp;lt;" could turn into "<",
  // though the source meant "&lt;".
  return text.replace(/&(lt|gt|quot|#39|amp);/g, (found, name: string) => signs[name] ?? found);
}

function drawLink(href: string, children: PageNode[]): PageNode {
  // Web and mail addresses and places within the page stay links. For others, such as
  // "javascript:" or a relative path, only the words remain.
  if (!/^(?:https?:|mailto:|#)/i.test(href)) return element('span', '', ...children);
  const link = element('a', '', ...children);
  Object.assign(link.attributes, { href, rel: 'noreferrer noopener', target: '_blank' });
  return link;
}

const highlighter = createLowlight(common);

function drawCode({ lang = '', text }: Tokens.Code): PageElement {
  // Only the first word names the language: "TS title=x" gives "ts".
  const [language = ''] = lang.toLowerCase().split(/\s/, 1);
  if (language === 'mermaid') {
    const preview = previewDiagram(text, 100);
    return element('pre', 'diagram', preview.lines.join('\n'));
  }
  // The highlighter throws on a language it doesn't know, so it has to be asked first. Such code
  // is shown without colours.
  if (!highlighter.registered(language)) return element('pre', '', text);
  return element('pre', '', ...highlighter.highlight(language, text).children.flatMap(fromHast));
}

interface HastNode {
  type: string;
  value?: string;
  tagName?: string;
  properties?: { className?: unknown };
  children?: readonly unknown[];
}

/**
 * Turns the tree of the highlighter into page nodes, from the root's children down. Text becomes a
 * string, and anything else a span that keeps its classes and, in the same order, its children.
 */
function fromHast(given: unknown): PageNode[] {
  const { type, value = '', properties, children = [] } = given as HastNode;
  if (type === 'text') return [value];
  const { className } = properties ?? {};
  const classes = Array.isArray(className) ? className.join(' ') : '';
  return [element('span', classes, ...children.flatMap(fromHast))];
}
