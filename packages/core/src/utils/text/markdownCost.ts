/**
 * Whether a Markdown parser would be busy with the text for seconds or minutes. Answers, and files of a project, may
 * hold anything, and what reads them often serves others at the same time.
 */
export function isMarkdownTooCostly(text: string): boolean {
  return isTooDeep(text) || hasInflatedTable(text) || isTooEntangled(text);
}

/**
 * Within a paragraph, a parser may look for the partner of a sign in all the rest of it: 60,000 characters of `*a*_b`
 * took it 20 seconds. And each line that only goes on with the point of a list costs it all that follow.
 */
function isTooEntangled(text: string): boolean {
  let looks = 0;
  for (const block of text.length < 10_000 ? [] : text.replace(FENCES, '\n\n').split(BLANK_LINE)) {
    const signs = block.match(/[*_<]/g)?.length ?? 0;
    const lines = LIST_POINT.test(block) ? (block.match(NO_LIST_POINT)?.length ?? 0) : 0;
    looks += block.length * (signs + lines);
  }
  return looks > HARMLESS_LOOKS;
}

const BLANK_LINE = /\n[ \t\r]*\n/;
const LIST_POINT = /^[ \t>]*(?:[-*+]|\d+[.)])[ \t]/m;
const NO_LIST_POINT = /\n(?![ \t>]*(?:[-*+]|\d+[.)])[ \t])/g;
/** About a second. A list of 1,000 lines without a gap, with a bold word in each, has fewer than that. */
const HARMLESS_LOOKS = 300_000_000;

/**
 * Reading lists inside of lists takes longer with each step inwards, so what is far too deep is found without it.
 * Code may be indented as it likes.
 */
function isTooDeep(text: string): boolean {
  return DEEP_LIST.test(text) && DEEP_LIST.test(text.replace(FENCES, ''));
}

const DEEP_LIST = /^[ \t]{100,}(?:[-*+]|\d+[.)])[ \t]/m;
const FENCES = /^ {0,3}(`{3,}|~{3,})[\s\S]*?(?:^ {0,3}\1|$(?![\s\S]))/gm;

/**
 * A row is filled up to the width of its table: below a thousand headers, each `|` becomes a thousand cells. Where
 * somebody has written the cells, none is shorter than a letter.
 */
export function hasInflatedTable(text: string): boolean {
  let columns = 0;
  let cells = 0;
  let letters = 0;
  for (const line of text.split(/\r\n?|\n/)) {
    if (/^ *$/.test(line)) columns = 0;
    else if (TABLE_RULE.test(line)) columns = Math.max(columns, line.split('|').length);
    if (columns === 0) continue;
    cells += columns;
    letters += line.length + 1;
    if (cells > HARMLESS_CELLS && cells > letters) return true;
  }
  return false;
}

// Matches `|:--|--:|`, also within a quote or a list.
const TABLE_RULE = /^[\s>|:*+\d.)-]*$/;
const HARMLESS_CELLS = 1_000;
