import { stripTerminalControlSequences } from '@tarn-code/core/utils/text/sanitizeText';
import { mergeInlineMathMatches } from '../../text/inlineMath.ts';
import {
  BARE_URL_BREAK_PATTERN,
  labelMayDeceive,
  trimTrailingUrlPunctuation,
} from '../../text/linkChecks.ts';
import { hyperlink } from '../terminal/osc.ts';
import { theme } from '../themes/semanticColors.ts';
import { applyStyle, colorize, getColorCode } from './colorCarry.ts';
import { renderInlineLatex } from './inlineLatex.ts';

export interface InlineOptions {
  /** The colour of plain text; the terminal's own without one. */
  textColor?: string;
  /** Whether the terminal opens links. Where it does not, their addresses are written out. */
  showsLinks: boolean;
  enableInlineMath: boolean;
}

/** Running text with its emphasis, code, links and formulas, in colours and styles of the terminal. */
export function renderInlineMarkdown(text: string, options: InlineOptions): string {
  return colorize(renderMarkup(text, options, 0), options.textColor);
}

function renderMarkup(text: string, options: InlineOptions, depth: number): string {
  if (depth > MAX_DEPTH) return text;
  let result = '';
  let position = 0;
  for (const token of mergeInlineMathMatches(text, MARKUP, options.enableInlineMath)) {
    const start = token.kind === 'math' ? token.span.index : token.match.index;
    result += text.slice(position, start);
    if (token.kind === 'math') {
      result += renderFormula(token.span.content, options);
      position = start + token.span.raw.length;
    } else {
      const inner = (content: string) => renderMarkup(content, options, depth + 1);
      result += renderMatch(token.match, inner, options);
      position = start + token.match[0].length;
    }
  }
  return result + text.slice(position);
}

/** Marks that are nested deeper than this are a heap of asterisks. */
const MAX_DEPTH = 6;

// What may repeat never begins with what may follow it, and stays within a number of characters: a text
// of nothing but marks must not take longer than any other.
const MARKUP = new RegExp(
  [
    '\\\\(?<escaped>[\\\\*_`~[\\]$|<#])',
    '(?<!`)`(?!`)(?<code>[^`]+)`(?!`)',
    '(?<!`)``(?!`)(?<longCode>(?:[^`]|`(?!`)){1,1000})``(?!`)',
    '!?\\[(?<label>(?:[^[\\]]|\\[[^[\\]]*\\]){1,1000})\\]\\((?:<(?<quotedUrl>[^<>\\n]*)>|(?<url>[^()\\s]*(?:\\([^()\\s]*\\)[^()\\s]*)*))(?:\\s{1,9}"[^"\\n]*")?\\)',
    '<(?<address>(?:https?://|mailto:)[^<>\\s]+)>',
    `(?<bareUrl>\\bhttps?://(?:(?!${BARE_URL_BREAK_PATTERN.source}).)+)`,
    '(?<!\\*)\\*{3}(?=[^\\s*])(?<both>[^*]{1,1000})(?<!\\s)\\*{3}(?!\\*)',
    // Neither `src/**/*.ts` nor `__init__.py` is emphasis, and both lose their sense without the marks.
    '(?<![*/])\\*\\*(?=[^\\s*])(?<strong>(?:[^*]|\\*(?!\\*(?!\\*))){1,1000})(?<!\\s)\\*\\*',
    '(?<!\\w)__(?=[^\\s_])(?<underlined>(?:[^_]|_(?!_)){1,1000})(?<!\\s)__(?!\\w|\\.\\w|\\()',
    '(?<![\\w*/])\\*(?=[^\\s*])(?<emphasis>(?:[^*]|\\*\\*[^*]{1,500}\\*\\*){1,1000})(?<!\\s)\\*(?![\\w*])',
    '(?<!\\w)_(?=[^\\s_])(?<slanted>(?:[^_]|_(?=\\w)){1,1000})(?<!\\s)_(?!\\w)',
    '~~(?=[^\\s~])(?<struck>(?:[^~]|~(?!~)){1,1000})~~',
    '\\$\\$(?<formula>[^$\\n]{1,1000})\\$\\$',
    '(?<lineBreak><br ?/?>)',
  ].join('|'),
  'g',
);

function renderMatch(
  match: RegExpExecArray,
  inner: (content: string) => string,
  options: InlineOptions,
): string {
  const groups = match.groups ?? {};
  const { escaped, both, formula, bareUrl } = groups;
  const code = groups['code'] ?? groups['longCode'];
  const strong = groups['strong'] ?? groups['underlined'];
  const emphasis = groups['emphasis'] ?? groups['slanted'];
  const { label, struck, address, lineBreak } = groups;

  if (escaped !== undefined) return escaped;
  if (code !== undefined) return inColor(unpadCode(code), theme.text.accent, options);
  if (label !== undefined) {
    const url = groups['quotedUrl'] ?? groups['url'] ?? '';
    return renderLink(stripTerminalControlSequences(inner(label)), url, options);
  }
  if (address !== undefined) return renderLink(address, address, options);
  if (bareUrl !== undefined) {
    const next = match.input.charAt(match.index + bareUrl.length);
    const url = trimTrailingUrlPunctuation(bareUrl, next);
    return renderLink(url, url, options) + bareUrl.slice(url.length);
  }
  if (both !== undefined) return applyStyle(applyStyle(inner(both), 'italic'), 'bold');
  if (strong !== undefined) return applyStyle(inner(strong), 'bold');
  if (emphasis !== undefined) return applyStyle(inner(emphasis), 'italic');
  if (struck !== undefined) return applyStyle(inner(struck), 'strikethrough');
  if (formula !== undefined) return renderFormula(formula, options);
  return lineBreak === undefined ? match[0] : '\n';
}

/** Code that begins or ends with a backtick is written with a blank around it. */
function unpadCode(code: string): string {
  const isPadded = code.startsWith(' ') && code.endsWith(' ') && code.trim() !== '';
  return isPadded ? code.slice(1, -1) : code;
}

function renderFormula(source: string, options: InlineOptions): string {
  return inColor(renderInlineLatex(source, 0), theme.text.accent, options);
}

/** The label is plain text by now: what stands on a link is one colour. */
function renderLink(label: string, url: string, options: InlineOptions): string {
  const link = options.showsLinks ? hyperlink(label, url) : label;
  const hidesAddress = label === url || (link !== label && !labelMayDeceive(label, url));
  const address = hidesAddress || url === '' ? '' : ` (${url})`;
  return inColor(link, theme.text.link, options) + address;
}

function inColor(text: string, color: string | undefined, { textColor }: InlineOptions): string {
  return colorize(text, color, getColorCode(textColor));
}
