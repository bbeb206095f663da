// The rows of a list that is searched by typing. Both interfaces use these functions.
import { stringWidth } from '../../../text/textWidth.ts';
import { makeVisibleLine } from '../../../text/visibleText.ts';
import { wrapText } from '../../markdown/wrapText.ts';

export interface SearchRow<Value> {
  key: string;
  value: Value;
  label: string;
  description?: string | undefined;
  /** Stands above the first row of each group. Rows of one group follow each other. */
  group?: string | undefined;
  /** Found as well, but not shown. */
  keywords?: readonly string[];
  /** Why the row can't be chosen. Shown in place of its description. */
  disabledReason?: string | undefined;
  /** What is in effect. */
  isCurrent?: boolean;
}

/** The rows that hold every word of the search, in their order. */
export function findRows<Value>(
  rows: ReadonlyArray<SearchRow<Value>>,
  query: string,
): ReadonlyArray<SearchRow<Value>> {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean);
  if (words.length === 0) return rows;
  return rows.filter(({ label, description = '', group = '', keywords = [] }) => {
    const text = [label, description, group, ...keywords].join('\n').toLowerCase();
    return words.every(word => text.includes(word));
  });
}

export interface RowText {
  label: string;
  /** Behind the label, cut at the edge. */
  note: string;
  /** Below the label, where the note does not fit behind it. */
  noteRows: readonly string[];
}

/** The active row shows its note in full, as far as its rows hold it; the others cut it. */
export function layOutRow(
  row: SearchRow<unknown>,
  width: number,
  isActive: boolean,
  maxNoteRows: number,
): RowText {
  const label = `${makeVisibleLine(row.label)}${row.isCurrent ? ' ✓' : ''}`;
  const note = makeVisibleLine(row.disabledReason ?? row.description ?? '');
  const left = width - stringWidth(label) - NOTE_GAP;
  if (stringWidth(note) <= left || !isActive || maxNoteRows < 1) {
    return {
      label,
      note: left >= LEAST_NOTE || stringWidth(note) <= left ? note : '',
      noteRows: [],
    };
  }
  const noteRows = wrapText(note, width, { hard: true }).slice(
    0,
    Math.min(maxNoteRows, MAX_NOTE_ROWS),
  );
  return { label, note: '', noteRows };
}

export const NOTE_GAP = 2;
const LEAST_NOTE = 8;
const MAX_NOTE_ROWS = 3;
