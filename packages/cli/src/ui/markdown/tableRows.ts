/*
 * Recognises tables in Markdown lines and takes them apart into headers, alignments and rows.
 * `isTableStart` and `parseTable` both strip the outer bars with `readTableRow` and cut the rest
 * with `splitMarkdownTableRow`, so they agree on what a cell is. `parseTable` checks nothing
 * itself: it takes the first line as header and the second as separator, so the start has to be
 * tested before.
 */
import { readInlineMathSpan } from '../../text/inlineMath.ts';
import type { Alignment } from '../../text/padAligned.ts';

export interface MarkdownTable {
  headers: readonly string[];
  alignments: readonly Alignment[];
  /** Each with as many cells as there are headers. */
  rows: ReadonlyArray<readonly string[]>;
}

/** Whether the lines at `index` and behind it are a header and its separator. */
export function isTableStart(lines: readonly string[], index: number): boolean {
  const header = readTableRow(lines[index] ?? '');
  const separator = lines[index + 1];
  if (header === undefined || separator === undefined || !isSeparator(separator)) return false;
  return splitMarkdownTableRow(header).length === readSeparatorCells(separator).length;
}

/** What stands between the outer bars of a row; nothing for a line that is no row. */
export function readTableRow(line: string): string | undefined {
  const row = line.trim();
  if (!row.includes('|')) return undefined;
  // An escaped bar at the end is content and stays. A row that is a lone bar loses it once, as the
  // opening one, and becomes empty.
  const end = /(?<!\\)\|$/.test(row) && row.length > 1 ? -1 : undefined;
  return row.slice(row.startsWith('|') ? 1 : 0, end);
}

export function parseTable(lines: readonly string[]): MarkdownTable {
  const [header = '', separator = '', ...body] = lines;
  const headers = splitMarkdownTableRow(readTableRow(header) ?? '');
  return {
    headers,
    alignments: readSeparatorCells(separator).map(readAlignment),
    rows: body.map(line => {
      const cells = splitMarkdownTableRow(readTableRow(line) ?? line);
      // The header sets the number of columns: with three headers, `a | b` gets an empty third
      // cell, and a fourth cell is dropped.
      return headers.map((_, column) => cells[column] ?? '');
    }),
  };
}

/** Cuts at the bars that stand neither in code nor in a formula. */
export function splitMarkdownTableRow(row: string): string[] {
  const cells: string[] = [];
  let cell = '';
  let codeFence = 0;
  for (let index = 0; index < row.length; index++) {
    const character = row.charAt(index);
    // Tested before code and formulas, so `\|` becomes a plain bar inside of code as well.
    if (character === '\\' && row[index + 1] === '|') {
      cell += '|';
      index++;
    } else if (character === '`') {
      let end = index;
      while (row[end] === '`') end++;
      const length = end - index;
      // Code ends at as many backticks as opened it; a run of another length is part of it.
      if (codeFence === 0) codeFence = length;
      else if (codeFence === length) codeFence = 0;
      cell += row.slice(index, end);
      index = end - 1;
    } else if (codeFence > 0) {
      cell += character;
    } else if (character === '|') {
      cells.push(cell.trim());
      cell = '';
    } else {
      // A formula is taken over in one piece, so its bars cut nothing. Without one the dollar sign
      // is an ordinary character.
      const math = character === '$' ? readInlineMathSpan(row, index)?.raw : undefined;
      cell += math ?? character;
      index += (math?.length ?? 1) - 1;
    }
  }
  return [...cells, cell.trim()];
}

function isSeparator(line: string): boolean {
  // `every` also holds for a line of bars without cells. `isTableStart` still refuses it, as a
  // header has at least one cell and the counts differ.
  return line.includes('|') && readSeparatorCells(line).every(cell => /^:?-+:?$/.test(cell));
}

function readSeparatorCells(line: string): string[] {
  return splitMarkdownTableRow(line).filter(Boolean);
}

function readAlignment(cell: string): Alignment {
  if (!cell.endsWith(':')) return 'left';
  return cell.startsWith(':') ? 'center' : 'right';
}
