/** Which lines of a Markdown text are code, and whether a text shows anything at all. */
import MarkdownIt from 'markdown-it';
import { isFooterLine } from './reviewFooter.ts';

export interface ScannedLine {
  line: string;
  /** `fence` and `code` are code, with and without a fence around it. */
  kind: 'text' | 'fence' | 'code' | 'html';
  /** How often the line is quoted. */
  depth: number;
  /** What follows the signs of the quotation. */
  content: string;
}

export function scanLines(body: string): ScannedLine[] {
  const lines = body.split(LINE_END);
  const kinds = lines.map((): ScannedLine['kind'] => 'text');
  for (const { type, map } of parser.parse(body, {})) {
    const kind = KINDS[type];
    if (!map || !kind) continue;
    const [start, end] = map;
    const first = lines[start] ?? '';
    // Comments and declarations begin like tags, and show nothing.
    const isTag = /^<[a-z/]/i.test(first.slice(Math.max(0, first.indexOf('<'))));
    if (kind !== 'html' || isTag) kinds.fill(kind, start, end);
  }
  return lines.map((line, index) => {
    const [quote = ''] = QUOTE.exec(line) ?? [];
    const depth = quote.replace(/[^>]/g, '').length;
    return { line, kind: kinds[index] ?? 'text', depth, content: line.slice(quote.length) };
  });
}

const parser = new MarkdownIt('commonmark');
const LINE_END = /\r\n|\r|\n/;
const QUOTE = /^(?: {0,3}>[ \t]?)+/;
const KINDS: Readonly<Record<string, ScannedLine['kind']>> = {
  fence: 'fence',
  code_block: 'code',
  html_block: 'html',
};

/** As long as the text itself, so places in it are places in the text. */
export function blankQuotedCode(body: string): string {
  const lines = scanLines(body);
  if (lines.every(({ kind }) => !isCode(kind))) return body;
  const ends = [...(body.match(/\r\n|\r|\n/g) ?? []), ''];
  return lines
    .map(({ line, kind }, index) => {
      return (isCode(kind) ? '\0'.repeat(line.length) : line) + (ends[index] ?? '');
    })
    .join('');
}

export function isCode(kind: ScannedLine['kind']): boolean {
  return kind === 'fence' || kind === 'code';
}

/** Whether nobody would see anything of it. */
export function rendersAsNothing(text: string): boolean {
  let shown = HIDDEN.reduce((rest, pattern) => rest.replace(pattern, ''), text);
  for (let pass = 0; pass < 4; pass++) {
    const before = shown;
    shown = shown.replace(/<([a-z][a-z\d-]*)(?:[ \t][^<>\n]*)?>\s*<\/\1\s*>/gi, '');
    if (shown === before) break;
  }
  const lines = shown.split(LINE_END);
  const left: string[] = [];
  for (let at = 0; at < lines.length; at++) {
    const line = lines[at] ?? '';
    const definition = linkRefDefLines(lines, at);
    if (definition > 0) at += definition - 1;
    else if (!/^[ \t]{0,3}(?:`{3,}|~{3,})[ \t]*$|^[> \t]*$/.test(line) && !isFooterLine(line)) {
      left.push(line);
    }
  }
  return left.join('').trim() === '';
}

const HIDDEN: readonly RegExp[] = [
  /<!--(?:[\s\S]*?-->|[\s\S]*$)/g,
  /<script\b(?:[\s\S]*?<\/script\s*>|[\s\S]*$)/gi,
  /<style\b(?:[\s\S]*?<\/style\s*>|[\s\S]*$)/gi,
  /<\?(?:[\s\S]*?\?>|[\s\S]*$)/g,
  /<![a-z][^>]*(?:>|$)/gi,
  /\p{Cf}/gu,
  /&(?:nbsp|ensp|emsp|thinsp|shy|zwj|zwnj|lrm|rlm|zerowidthspace);/gi,
  /&#0*(?:160|173|819[2-9]|820[0-7]|8288|65279);/g,
  /&#x0*(?:a0|ad|200[\da-f]|206[0-4]|feff);/gi,
  /\[\]\([^()\n]*\)/g,
  /<(?:br|hr|wbr)\b[^<>]*>/gi,
];

/** How many lines define where a link leads. They show nothing. */
export function linkRefDefLines(lines: readonly string[], index: number): number {
  const rest = /^[ \t]{0,3}\[[^[\]\n]+\]:[ \t]*(.*)/.exec(lines[index] ?? '')?.[1];
  const after = rest === undefined ? undefined : /^(?:<[^<>]*>|[^\s<]+)[ \t]*(.*)/.exec(rest)?.[1];
  if (after === undefined) return 0;
  if (after.trim() !== '') return LINK_TITLE.test(after) ? 1 : 0;
  return LINK_TITLE.test(lines[index + 1] ?? '') ? 2 : 1;
}

const LINK_TITLE = /^\s*(?:"[^"]*"|'[^']*'|\([^()]*\))\s*$/;
