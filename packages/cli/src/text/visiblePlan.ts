import { fenceText } from '@tarn-code/core/utils/text/fencedText';
import { closesFence, type FenceLine, readFenceLine } from './markdownBlocks.ts';
import { makeVisible } from './visibleText.ts';

/**
 * A plan for approval, in Markdown of which nothing gets lost. Each front end draws Markdown in its own way, and all
 * of them leave something out: the title of a link, a comment, a cell too many. A paragraph in which something like
 * that may stand is shown as it was written.
 */
export function makePlanVisible(plan: string): string {
  return splitPlan(makeVisible(plan))
    .map(part => (isWhollyDrawn(part) ? part : fenceText(part.replace(/(?<!\n)\n+$/, ''))))
    .join('\n\n');
}

/** Code stands alone, everything else goes up to a blank line before a line that isn't indented. */
function splitPlan(plan: string): string[] {
  const parts: string[] = [];
  let lines: string[] = [];
  let fence: FenceLine | undefined;
  let isAfterBlank = false;
  for (const line of plan.split('\n')) {
    if (isAfterBlank && !fence && /^\S/.test(line)) {
      parts.push(lines.join('\n'));
      lines = [];
    }
    lines.push(line);
    if (fence) fence = closesFence(fence, line) ? undefined : fence;
    else fence = readFenceLine(line);
    isAfterBlank = !fence && line.trim() === '';
  }
  return [...parts, lines.join('\n')].map(part => part.replace(/(?<!\n)\n+$/, ''));
}

function isWhollyDrawn(part: string): boolean {
  if (DEFINITION.test(part)) return false;
  let fence: FenceLine | undefined;
  let cells: number | undefined;
  for (const line of part.split('\n')) {
    if (fence) {
      // What stands further to the left may be no code for another reader.
      if (line.trim() !== '' && !line.startsWith(' '.repeat(fence.indent))) return false;
      if (!closesFence(fence, line)) continue;
      // Some readers take this for the end of the code, and drop the words.
      if (/[^\s`~]/.test(line)) return false;
      fence = undefined;
      continue;
    }
    fence = readFenceLine(line);
    if (fence) {
      if (!PLAIN_FENCE.test(line)) return false;
      continue;
    }
    if (DEEP_LINE.test(line)) return false;
    if (line.includes('-') && /^[\s>|:-]+$/.test(line)) {
      cells = countCells(line);
      if (cells > MOST_COLUMNS) return false;
    }
    if (cells !== undefined && countCells(line) > cells) return false;
    if (line.includes('\\`')) return false;
    // Code in a line can hold everything. A backtick that is left over may belong to one in another line.
    const text = line
      .replace(SELF_NAMED_LINK, 'link')
      .replace(/(?<!`)(`{1,2})(?!`)(.*?[^`])\1(?!`)/g, 'code');
    if (HIDING_SIGN.test(text)) return false;
  }
  return true;
}

function countCells(line: string): number {
  const row = line.replace(/\\\|/g, '').trim();
  return row
    .replace(/^[\s>]*\|/, '')
    .replace(/\|$/, '')
    .split('|').length;
}

/** A diagram is a picture, in which comments are missing. */
const PLAIN_FENCE = /^\s*(?:`{3,}|~{3,})\s*(?:(?!mermaid)[\w+#.-]{1,16}\s*)?$/i;

/** What is nested deeper, and wider tables, reach beyond the side of a small window. */
const DEEP_LINE = /^(?: {17}|\s*(?:(?:>|[-*+]|\d+[.)])\s*){7}(?![\s>*+-]*$))/;
const MOST_COLUMNS = 8;

/** `[name]: address "title"`. Its name may go over several lines, and backticks mean nothing there. */
const DEFINITION = /^[ \t>*+\-\d.)]*\[(?:\\.|[^[\]\\])*\]:/m;

/** `[src/a.ts](src/a.ts)` */
const SELF_NAMED_LINK = /(?<!!)\[(`?)([^\s()[\]<>`]+)\1\]\(\2\)/g;

const HIDING_SIGN = new RegExp(
  [
    '`|~~~',
    '\\]:',
    // `![text](address)`, `[](address)`, `[text](https://a.example "title")`, `[text](no-address)`
    '!\\[|\\[\\]',
    '\\]\\((?!https?://[^\\s()<>]*\\))',
    // `<!-- comment -->`, `<b title="">`
    '<[a-z/!?]',
    // Formulas: `$\\phantom{x}$`
    '^[^$]*\\$.*\\\\[a-z]|\\$\\$|\\\\[([]',
  ].join('|'),
  'i',
);
