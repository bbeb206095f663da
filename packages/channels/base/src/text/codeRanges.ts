/** Which parts of a Markdown text are code, where nothing but the text itself is meant. */
import { hasInflatedTable } from '@tarn-code/core/utils/text/markdownCost';
import MarkdownIt from 'markdown-it';

export type CodeFence = `\`\`\`${string}` | `~~~${string}`;

/** Offsets of its first character, and of the first one behind it. */
export type CodeRange = readonly [start: number, end: number];

export interface FoundCode {
  range: CodeRange;
  /** Without the signs around it. */
  content: string;
}

/**
 * In its order. Only what a platform shows as code is some: three backticks in the middle of a sentence, in a comment
 * of HTML or in two cells of a table open no block, and a command behind them would be obeyed.
 */
export function findCode(text: string): FoundCode[] {
  const lineStarts = [0, ...Array.from(text.matchAll(LINE_END), it => it.index + it[0].length)];
  const found: FoundCode[] = [];
  // The cells of a table have no place of their own, so each is looked for behind the one before.
  let cursor = 0;
  for (const { type, map, markup, content } of parseBlocks(text)) {
    if (map) cursor = lineStarts[map[0]] ?? text.length;
    if (type === 'inline') {
      const lines = locateLines(text, content, cursor);
      const last = lines?.at(-1);
      if (!lines || !last) continue;
      cursor = last.place + last.length;
      const toPlace = followLines(lines);
      for (const [start, end] of findSpans(content)) {
        found.push({
          range: [toPlace(start), toPlace(end)],
          content: readSpan(content.slice(start, end)),
        });
      }
    } else if (map && (type === 'fence' || type === 'code_block')) {
      const start = type === 'fence' ? text.indexOf(markup, cursor) : cursor;
      const block = text.slice(start, lineStarts[map[1]]).replace(/(?:\r\n?|\n)$/, '');
      found.push({ range: [start, start + block.length], content: content.replace(/\n$/, '') });
    }
  }
  return found;
}

/** With all that its writer may have meant as code, for what must not happen by mistake. */
export function findCodeRanges(text: string): CodeRange[] {
  const indented = Array.from(
    text.matchAll(/^(?: {4}|\t).*$/gm),
    ({ index, 0: line }): CodeRange => [index, index + line.length],
  );
  return [...findFences(text), ...indented, ...findCode(text).map(({ range }) => range)];
}

export function isInCode(ranges: readonly CodeRange[], index: number): boolean {
  return ranges.some(([start, end]) => index >= start && index < end);
}

/** The same for very many places. They have to be asked in the order in which they stand in the text. */
export function passCode(found: readonly FoundCode[]): (index: number) => boolean {
  let at = 0;
  return index => {
    while ((found[at]?.range[1] ?? Number.POSITIVE_INFINITY) <= index) at++;
    return (found[at]?.range[0] ?? Number.POSITIVE_INFINITY) <= index;
  };
}

/** The fence that is open behind a line. A longer one may hold shorter ones. For texts that are cut between lines. */
export function toggleCodeFenceState(
  line: string,
  open: CodeFence | undefined,
): CodeFence | undefined {
  let fence = open;
  for (const [token] of line.matchAll(FENCE)) {
    if (fence === undefined) fence = token as CodeFence;
    else if (token.startsWith(fence)) fence = undefined;
  }
  return fence;
}

function findFences(text: string): CodeRange[] {
  const ranges: CodeRange[] = [];
  let open: { token: string; start: number } | undefined;
  for (const { 0: token, index } of text.matchAll(FENCE)) {
    if (!open) open = { token, start: index };
    else if (token.startsWith(open.token)) {
      ranges.push([open.start, index + token.length]);
      open = undefined;
    }
  }
  if (open) ranges.push([open.start, text.length]);
  return ranges;
}

const FENCE = /`{3,}|~{3,}/g;
const LINE_END = /\r\n?|\n/g;

function parseBlocks(text: string) {
  // Its empty cells alone would take the parser seconds.
  return (hasInflatedTable(text) ? withoutTables : withTables).parse(text, {});
}

const withTables = createParser().enable('table');
const withoutTables = createParser();

function createParser() {
  const parser = new MarkdownIt('commonmark');
  parser.core.ruler.disable('inline');
  return parser;
}

interface LocatedLine {
  /** In the whole text. */
  place: number;
  /** In the paragraph. */
  start: number;
  length: number;
}

/** Where the lines of a paragraph stand, behind the signs of lists and quotations. Nothing when one is spelled otherwise. */
function locateLines(text: string, paragraph: string, from: number): LocatedLine[] | undefined {
  const lines: LocatedLine[] = [];
  let [place, start] = [from, 0];
  for (const line of paragraph.split('\n')) {
    place = text.indexOf(line, place);
    if (place < 0) return undefined;
    lines.push({ place, start, length: line.length });
    place += line.length;
    start += line.length + 1;
  }
  return lines;
}

/** From places in a paragraph, asked in their order, to places in the text. */
function followLines(lines: readonly LocatedLine[]): (offset: number) => number {
  let at = 0;
  return offset => {
    while ((lines[at + 1]?.start ?? Number.POSITIVE_INFINITY) <= offset) at++;
    const { place = 0, start = 0 } = lines[at] ?? {};
    return place + offset - start;
  };
}

/** Code within the lines of a paragraph: "`a`" and "`` a`b ``". */
function findSpans(paragraph: string): CodeRange[] {
  if (!paragraph.includes('`')) return [];
  const run = {};
  const ends = new Map<number, number>();
  notes.set(run, { paragraph, ends });
  spans.inline.parse(paragraph, spans, run, []);
  return [...ends].sort(([one], [other]) => one - other);
}

interface SpanNotes {
  paragraph: string;
  /** By the start of each. */
  ends: Map<number, number>;
}

/** Of each run of the parser. */
const notes = new WeakMap<object, SpanNotes>();

/** Tags and addresses may hold backticks that are none, so the parser itself comes by each that counts. */
const spans = new MarkdownIt('commonmark');
spans.inline.ruler.before('backticks', 'note_code', ({ src, pos, posMax, env }) => {
  const { paragraph, ends } = notes.get(env) ?? {};
  // The words of a picture are parsed by themselves.
  if (!ends || src !== paragraph || src[pos] !== '`' || ends.has(pos)) return false;
  const runs = /`+/g;
  runs.lastIndex = pos;
  const sign = runs.exec(src)?.[0];
  for (let run = runs.exec(src); run && runs.lastIndex <= posMax; run = runs.exec(src)) {
    if (run[0] !== sign) continue;
    ends.set(pos, runs.lastIndex);
    break;
  }
  return false;
});

function readSpan(code: string): string {
  const [sign = ''] = /^`+/.exec(code) ?? [];
  const content = code.slice(sign.length, -sign.length).replaceAll('\n', ' ');
  const isPadded = /^ .* $/.test(content) && content.trim() !== '';
  return isPadded ? content.slice(1, -1) : content;
}
