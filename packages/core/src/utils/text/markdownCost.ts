/**
 * Whether a Markdown parser would be busy with the text for seconds or minutes. Answers, and files of a project, may
 * hold anything, and what reads them often serves others at the same time.
 */
export function isMarkdownTooCostly(text: string): boolean {
  return isTooDeep(text) || hasInflatedTable(text);
}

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
