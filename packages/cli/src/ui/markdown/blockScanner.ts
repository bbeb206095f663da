import { closesFence, isMathFence, readFenceLine } from '../../text/markdownBlocks.ts';
import { isTableStart, readTableRow } from './tableRows.ts';

export type MarkdownBlock = BlockPlace & BlockContent;

type BlockContent =
  | { type: 'heading'; level: number; text: string }
  | { type: 'paragraph'; text: string }
  | { type: 'listItem'; marker: string; text: string }
  | { type: 'quote'; text: string }
  | { type: 'rule' }
  | { type: 'code'; language?: string; lines: readonly string[] }
  | { type: 'math'; lines: readonly string[] }
  | { type: 'table'; lines: readonly string[] };

interface BlockPlace {
  /** Its lines as they were written. */
  source: string;
  /** Behind its last line. */
  end: number;
  /** Further text may belong to it. */
  isOpen: boolean;
  /** Its last line is still being written. */
  hasOpenLine: boolean;
  /** A blank line stands before it. */
  hasGap: boolean;
  isFollowedByGap: boolean;
  /** How far it is indented, below the text of the list item that it belongs to. */
  column: number;
  isInList: boolean;
}

/**
 * Cuts a text into its blocks, line by line. `isPending` says that more text will come: what could
 * still become something else is then left out or taken for the simplest thing.
 */
export function scanMarkdown(
  text: string,
  { isPending = false }: { isPending?: boolean } = {},
): MarkdownBlock[] {
  const lines = text.split('\n');
  const openLine = isPending && lines.at(-1) !== '' ? lines.length - 1 : lines.length;
  // A line of nothing but marks can still become a heading, a list, a fence or the head of a table.
  const end =
    openLine < lines.length && isUndecided(lines[openLine] ?? '') ? openLine : lines.length;
  const blocks: MarkdownBlock[] = [];
  let items: ListLevel[] = [];
  let index = 0;
  let offset = 0;
  let hasGap = false;

  while (index < end) {
    const line = lines[index] ?? '';
    if (line.trim() === '') {
      const last = blocks.at(-1);
      // What follows the last line break is not a line yet.
      if (last && index < lines.length - 1) {
        last.isFollowedByGap = true;
        last.isOpen = false;
      }
      hasGap = true;
      offset += line.length + 1;
      index++;
      continue;
    }
    const previous = blocks.at(-1);
    if (previous) previous.isOpen = false;
    const { length, isClosed = false, ...content } = readBlock(lines, index, end, openLine);
    const indent = line.length - line.trimStart().length;
    items = items.filter(item => item.indent < indent);
    if (content.type !== 'listItem' && indent === 0) items = [];
    const column = items.at(-1)?.textColumn ?? 0;
    const isInList = items.length > 0 || content.type === 'listItem';
    if (content.type === 'listItem') {
      items.push({ indent, textColumn: column + content.marker.length + 1 });
    }
    const source = lines.slice(index, index + length).join('\n');
    index += length;
    offset += source.length + 1;
    blocks.push({
      ...content,
      source,
      end: Math.min(offset, text.length),
      isOpen: isPending && !isClosed,
      hasOpenLine: index > openLine,
      hasGap,
      isFollowedByGap: false,
      column,
      isInList,
    });
    hasGap = false;
  }
  return blocks;
}

interface ListLevel {
  indent: number;
  textColumn: number;
}

type ReadBlock = BlockContent & {
  /** In lines. */
  length: number;
  /** Nothing that follows belongs to it. */
  isClosed?: boolean;
};

/** `openLine` is the line that is still being written, `end` the first one not to be read. */
function readBlock(
  lines: readonly string[],
  start: number,
  end: number,
  openLine: number,
): ReadBlock {
  const line = lines[start] ?? '';
  const fence = readFenceLine(line);
  if (fence) {
    const closing = findLine(lines, start + 1, end, it => closesFence(fence, it));
    // The name of the language is still being written.
    const language = start === openLine ? undefined : fence.language;
    const content = lines
      .slice(start + 1, closing ?? end)
      .map(it => removeIndent(it, fence.indent));
    return {
      type: 'code',
      ...(language && { language }),
      lines: closing === undefined && content.at(-1) === '' ? content.slice(0, -1) : content,
      length: (closing ?? end - 1) - start + 1,
      isClosed: closing !== undefined && closing < openLine,
    };
  }
  if (isMathFence(line)) {
    const closing = findLine(lines, start + 1, end, isMathFence);
    return {
      type: 'math',
      lines: lines.slice(start + 1, closing ?? end),
      length: (closing ?? end - 1) - start + 1,
      isClosed: closing !== undefined && closing < openLine,
    };
  }
  if (start + 1 < Math.min(end, openLine) && isTableStart(lines, start)) {
    const next = findLine(
      lines,
      start + 2,
      end,
      it => readTableRow(it) === undefined || readFenceLine(it) !== undefined,
    );
    const length = (next ?? end) - start;
    return { type: 'table', lines: lines.slice(start, start + length), length };
  }
  const isClosed = start < openLine;
  const [, marks, title = ''] = HEADING.exec(line) ?? [];
  if (marks) {
    const text = title
      .trim()
      .replace(/(?:^|\s)#+$/, '')
      .trim();
    return { type: 'heading', level: marks.length, text, length: 1, isClosed };
  }
  if (isRule(line)) return { type: 'rule', length: 1, isClosed };
  if (QUOTE.test(line)) {
    const next = findLine(lines, start + 1, end, it => !QUOTE.test(it)) ?? end;
    const text = lines
      .slice(start, next)
      .map(it => it.replace(QUOTE, ''))
      .join('\n');
    return { type: 'quote', text, length: next - start };
  }

  const next = findLine(lines, start + 1, end, (_, at) => opensBlock(lines, at, openLine)) ?? end;
  const [prefix, bullet] = LIST_ITEM.exec(line) ?? [];
  if (prefix !== undefined && bullet !== undefined) {
    const first = line.slice(prefix.length);
    const rest = lines.slice(start + 1, next).map(it => it.trim());
    const marker = /\d/.test(bullet) ? bullet : '•';
    return { type: 'listItem', marker, text: [first, ...rest].join('\n'), length: next - start };
  }
  return { type: 'paragraph', text: lines.slice(start, next).join('\n'), length: next - start };
}

/** Whether a line ends the paragraph or list item before it. */
function opensBlock(lines: readonly string[], index: number, openLine: number): boolean {
  const line = lines[index] ?? '';
  return (
    line.trim() === '' ||
    readFenceLine(line) !== undefined ||
    isMathFence(line) ||
    HEADING.test(line) ||
    isRule(line) ||
    QUOTE.test(line) ||
    LIST_ITEM.test(line) ||
    (index + 1 < openLine && isTableStart(lines, index))
  );
}

const HEADING = /^ {0,3}(#{1,6})(?:\s(.*))?$/;
const QUOTE = /^ {0,3}> ?/;
const LIST_ITEM = /^\s*([-*+]|\d{1,9}[.)])\s+(?=\S)/;

function isRule(line: string): boolean {
  return /^(?:-{3,}|\*{3,}|_{3,})$/.test(line.replace(/\s/g, ''));
}

function isUndecided(line: string): boolean {
  return /^[\s>#*_+`~|$:=-]*(?:\d+[.)]?\s*)?$/.test(line);
}

function findLine(
  lines: readonly string[],
  start: number,
  end: number,
  condition: (line: string, index: number) => boolean,
): number | undefined {
  for (let index = start; index < end; index++) {
    if (condition(lines[index] ?? '', index)) return index;
  }
  return undefined;
}

function removeIndent(line: string, indent: number): string {
  const blanks = line.length - line.trimStart().length;
  return line.slice(Math.min(blanks, indent));
}
