/** Markdown as the few tags that Telegram knows. */
import { isMarkdownTooCostly } from '@tarn-code/core/utils/text/markdownCost';
import { Lexer, type Token, type Tokens } from 'marked';

/** What would keep the bot from its other chats, or is nested too deeply, is sent as it was written. */
export function toTelegramHtml(markdown: string): string {
  // The cost is judged before the lexer runs, because parsing is synchronous and would hold up
  // everything else in the process.
  try {
    if (!isMarkdownTooCostly(markdown)) return writeBlocks(new Lexer().lex(markdown)).trim();
  } catch {
    // The parser itself has given up.
  }
  return escapeTelegramHtml(markdown).trim();
}

/**
 * The ampersand goes first. Otherwise "<" would become "&lt;" and then "&amp;lt;", and readers
 * would see the entity instead of the character.
 */
export function escapeTelegramHtml(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}

function writeBlocks(tokens: readonly Token[]): string {
  return tokens
    .map(writeBlock)
    .filter(text => text !== '')
    .join('\n\n');
}

/**
 * Writes one block, without blank lines around it; writeBlocks sets those and drops empty results.
 */
function writeBlock(given: Token): string {
  const token = given as MarkedToken;
  switch (token.type) {
    case 'space':
    case 'def':
      return '';
    case 'heading':
      return `<b>${writeInline(token.tokens)}</b>`;
    case 'code': {
      // Keeps just the first word of the info string, so "ts title=x" gives "ts". No quote or
      // bracket can get into the attribute this way.
      const language = /^[\w+#-]+/.exec(token.lang ?? '')?.[0];
      const code = escapeTelegramHtml(token.text);
      return language
        ? `<pre><code class="language-${language}">${code}</code></pre>`
        : `<pre>${code}</pre>`;
    }
    case 'blockquote':
      // Inner quotes lose their tags but keep their text. A tag that the model itself has typed is
      // escaped by now, so only tags written here are removed.
      return `<blockquote>${withoutQuotes(writeBlocks(token.tokens))}</blockquote>`;
    case 'list':
      return writeList(token, 0);
    case 'table':
      return `<pre>${escapeTelegramHtml(writeTable(token))}</pre>`;
    case 'hr':
      return '———';
    case 'paragraph':
      return writeInline(token.tokens);
    default:
      // Among others, block HTML lands here, and writeSpan then shows it escaped.
      return writeInline([token]);
  }
}

/** Telegram refuses one inside of another. */
function withoutQuotes(html: string): string {
  return html.replace(/<\/?blockquote>/g, '');
}

/**
 * Telegram has no list tags, so marks and blanks draw the list. Each level calls this again with a
 * depth one higher and is indented by two more blanks.
 */
function writeList({ items, ordered, start }: Tokens.List, depth: number): string {
  const indent = '  '.repeat(depth);
  return items
    .map((item, index) => {
      // A list that starts at 3 goes on with 4, whatever numbers its later items were given.
      const mark = ordered ? `${Number(start || 1) + index}.` : '•';
      const box = item.task ? `${item.checked ? '☑' : '☐'} ` : '';
      // The box is drawn above already, so the parser's own checkbox token would repeat it.
      const parts = item.tokens
        .filter(({ type }) => type !== 'checkbox' && type !== 'space')
        .map(token =>
          token.type === 'list'
            ? writeList(token as Tokens.List, depth + 1)
            : writeBlock(token as MarkedToken),
        );
      return `${indent}${mark} ${box}${parts.join('\n')}`;
    })
    .join('\n');
}

function writeTable({ header, rows, raw }: Tokens.Table): string {
  const lines = [header, ...rows].map(cells => cells.map(({ tokens }) => readPlain(tokens)));
  // Counts code points, not UTF-16 units, so an emoji is one wide. The padding below has to count
  // the same way, or columns would shift.
  const widths = header.map((_, column) =>
    Math.max(...lines.map(cells => [...(cells[column] ?? '')].length)),
  );
  // One long cell makes a whole column wide, and the blanks beside it would fill hundreds of messages.
  const size = lines.length * widths.reduce((sum, width) => sum + width, 0);
  // Both conditions must hold: a big table is still drawn when its source is about as big. 2,002
  // lines with columns of 5,000 and 1 would take some 10 million characters, so the source is
  // shown instead.
  if (size > MAX_TABLE_SIZE && size > 2 * raw.length) return raw.trim();
  const [first = '', ...rest] = lines.map(cells =>
    cells
      .map((cell, column) => cell + ' '.repeat((widths[column] ?? 0) - [...cell].length))
      .join(' | ')
      .trimEnd(),
  );
  // The rule's "-+-" is as wide as the " | " between cells. Widths 2 and 1 give "---+--", with the
  // plus right under the bar.
  return [first, widths.map(width => '-'.repeat(width)).join('-+-'), ...rest].join('\n');
}

const MAX_TABLE_SIZE = 10_000;

function writeInline(tokens: readonly Token[] = []): string {
  return tokens.map(writeSpan).join('');
}

function writeSpan(given: Token): string {
  const token = given as MarkedToken;
  switch (token.type) {
    case 'strong':
      return `<b>${writeInline(token.tokens)}</b>`;
    case 'em':
      return `<i>${writeInline(token.tokens)}</i>`;
    case 'del':
      return `<s>${writeInline(token.tokens)}</s>`;
    case 'codespan':
      return `<code>${escapeTelegramHtml(token.text)}</code>`;
    case 'br':
      return '\n';
    case 'link':
      return writeLink(token.href, writeInline(token.tokens));
    case 'image':
      return writeLink(token.href, escapeTelegramHtml(token.text || 'picture'));
    case 'text':
      // Text in a list item carries tokens of its own, and taking its plain text would lose the
      // bold or links within.
      return token.tokens ? writeInline(token.tokens) : escapeTelegramHtml(token.text);
    case 'escape':
      return escapeTelegramHtml(token.text);
    default:
      // HTML of the model, too, is shown as it was written.
      return escapeTelegramHtml(token.raw);
  }
}

/**
 * The label is HTML already and must not be escaped again. Addresses with another scheme, such as
 * javascript:, leave only their label. Quotes in the address are escaped because it stands in an
 * attribute.
 */
function writeLink(href: string, label: string): string {
  if (!/^(?:https?:\/\/|mailto:)/i.test(href)) return label;
  return `<a href="${escapeTelegramHtml(href).replaceAll('"', '&quot;')}">${label}</a>`;
}

/**
 * Cells stand inside <pre>, so formatting is dropped. Runs of white space become one blank, which
 * keeps each row on a single line.
 */
function readPlain(tokens: readonly Token[]): string {
  return tokens
    .map(token => {
      if ('tokens' in token && token.tokens) return readPlain(token.tokens);
      return 'text' in token ? String(token.text) : token.raw;
    })
    .join('')
    .replace(/\s+/g, ' ');
}

/**
 * The Token type of marked also has a generic member whose type is any string, which keeps a
 * switch from narrowing. This closed list makes the cases above typed.
 */
type MarkedToken =
  | Tokens.Space
  | Tokens.Def
  | Tokens.Heading
  | Tokens.Code
  | Tokens.Blockquote
  | Tokens.List
  | Tokens.Table
  | Tokens.Hr
  | Tokens.Paragraph
  | Tokens.Strong
  | Tokens.Em
  | Tokens.Del
  | Tokens.Codespan
  | Tokens.Br
  | Tokens.Link
  | Tokens.Image
  | Tokens.Text
  | Tokens.Escape
  | Tokens.HTML;
