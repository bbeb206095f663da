/*
 * Turns the statistics of a git diff into rows, and the rows into aligned lines of text. `toRow`
 * fills in what is missing, the column widths are taken from all rows together, and only then is
 * each row written out. The rows keep the names as they came; control characters are replaced when
 * a name is written, so whoever shows a row by other means has to do that as well.
 */
import { t } from '../i18n/translate.ts';
import { escapeControlChar } from './textSanitising.ts';

/** What changed in a working tree. There may be fewer files in the map than were counted. */
export interface GitDiffStatistics {
  stats: { filesCount: number; linesAdded: number; linesRemoved: number };
  perFileStats: ReadonlyMap<string, FileDiffStatistics>;
}

export interface FileDiffStatistics {
  added?: number;
  removed?: number;
  isBinary?: boolean;
  isUntracked?: boolean;
  isDeleted?: boolean;
  /** The diff of the file was capped, so its counts are too low. */
  truncated?: boolean;
  /** The name before it was renamed. */
  oldPath?: string;
}

/**
 * A binary row has no counts, so `isBinary` has to be checked before they can be read.
 */
export type DiffRow = {
  filename: string;
  oldPath?: string;
  isUntracked: boolean;
  isDeleted: boolean;
  truncated: boolean;
} & ({ isBinary: true } | { isBinary: false; added: number; removed: number });

export interface DiffRenderModel {
  filesCount: number;
  linesAdded: number;
  linesRemoved: number;
  rows: DiffRow[];
  /** Files that were counted but are not listed. */
  hiddenCount: number;
}

export function buildDiffRenderModel({ stats, perFileStats }: GitDiffStatistics): DiffRenderModel {
  // Keeps the order of the map, on which "showing first" in the text relies.
  const rows = Array.from(perFileStats, ([filename, file]) => toRow(filename, file));
  const { filesCount, linesAdded, linesRemoved } = stats;
  // Nine counted and seven listed files give 2. The lower bound keeps it at 0 when the map holds
  // more than were counted.
  const hiddenCount = Math.max(0, filesCount - rows.length);
  return { filesCount, linesAdded, linesRemoved, rows, hiddenCount };
}

export function toRow(filename: string, file: FileDiffStatistics): DiffRow {
  const { added = 0, removed = 0, oldPath } = file;
  const isUntracked = file.isUntracked ?? false;
  const common = {
    filename,
    ...(oldPath !== undefined && { oldPath }),
    isUntracked,
    isDeleted: file.isDeleted ?? false,
  };
  // Without counts there are none that could be too low, so the mark is dropped here.
  if (file.isBinary) return { ...common, truncated: false, isBinary: true };
  const truncated = file.truncated ?? false;
  // An untracked file has no earlier version to lose lines from, so its removed count is 0
  // whatever came in.
  return { ...common, truncated, isBinary: false, added, removed: isUntracked ? 0 : removed };
}

export interface DiffColumnWidths {
  addWidth: number;
  remWidth: number;
  /** Both counts with their signs and the blank between them. */
  statColumnWidth: number;
}

export function computeDiffColumnWidths(rows: readonly DiffRow[]): DiffColumnWidths {
  const texts = rows.filter(row => !row.isBinary);
  const addWidth = digitsOfLargest(texts.map(({ added }) => added));
  const remWidth = digitsOfLargest(texts.map(({ removed }) => removed));
  // Sign, digits, blank, sign, digits: with 120 and 7 as the largest counts that is 1 + 3 + 1 + 1
  // + 1 = 7.
  return { addWidth, remWidth, statColumnWidth: 1 + addWidth + 1 + 1 + remWidth };
}

function digitsOfLargest(counts: readonly number[]): number {
  // Starting from 0 gives a width of 1 when there are no counts, as with binary files only.
  return String(counts.reduce((largest, count) => Math.max(largest, count), 0)).length;
}

export function renderDiffModelText(model: DiffRenderModel): string {
  const { filesCount, rows, hiddenCount } = model;
  const counts = {
    count: String(filesCount),
    added: String(model.linesAdded),
    removed: String(model.linesRemoved),
  };
  const header =
    filesCount === 1
      ? t('{{count}} file changed, +{{added}} / -{{removed}}', counts)
      : t('{{count}} files changed, +{{added}} / -{{removed}}', counts);
  // Has to come before the last line is added, which would otherwise speak of the first 0 files.
  if (rows.length === 0) return header;
  const rest = t('…and {{hidden}} more (showing first {{shown}})', {
    hidden: String(hiddenCount),
    shown: String(rows.length),
  });
  return [header, ...formatRowsText(rows), ...(hiddenCount > 0 ? [`  ${rest}`] : [])].join('\n');
}

/**
 * The columns fit the rows of one call. Rows that are to stand under each other have to be passed
 * together.
 */
export function formatRowsText(rows: readonly DiffRow[]): string[] {
  const widths = computeDiffColumnWidths(rows);
  return rows.map(row => {
    const suffix = describeRow(row);
    const name = displayName(row);
    // An empty suffix adds no blank either, so the line does not end in one.
    return `  ${formatCounts(row, widths)}  ${name}${suffix && ` ${suffix}`}`;
  });
}

function formatCounts(row: DiffRow, { addWidth, remWidth, statColumnWidth }: DiffColumnWidths) {
  if (row.isBinary) return padMarker(statColumnWidth);
  // The padding goes between sign and number, so that the signs line up: 5 in a width of 3 becomes
  // "+  5".
  const added = String(row.added).padStart(addWidth);
  return `+${added} -${String(row.removed).padStart(remWidth)}`;
}

/** Where the signs of the other rows stand. */
function padMarker(width: number): string {
  return '~'.padEnd(width);
}

type RowMarks = Pick<DiffRow, 'isBinary' | 'isUntracked' | 'isDeleted' | 'truncated'>;

/**
 * New comes before deleted if both are set, and "partial" is said only of new text files. An empty
 * text means there is nothing to add.
 */
export function describeRow({ isBinary, isUntracked, isDeleted, truncated }: RowMarks): string {
  if (isBinary) {
    if (isUntracked) return t('(binary, new)');
    return isDeleted ? t('(binary, deleted)') : t('(binary)');
  }
  if (isUntracked) return truncated ? t('(new, partial)') : t('(new)');
  return isDeleted ? t('(deleted)') : '';
}

/** Why git has nothing to compare. */
export function describeMissingDiff(): string {
  return t(
    'No diff available. Either this is not a git repository, HEAD is missing, or a merge/rebase/cherry-pick/revert is in progress.',
  );
}

export function describeCleanTree(): string {
  return t('Working tree is clean.');
}

/**
 * Each name is escaped by itself, the old one too, before the arrow is put between them.
 */
function displayName({ filename, oldPath }: DiffRow): string {
  const name = sanitizeFilenameForDisplay(filename);
  return oldPath === undefined ? name : `${sanitizeFilenameForDisplay(oldPath)} → ${name}`;
}

/** Shows what would act on the terminal, or turn the reading direction round, by its code. */
export function sanitizeFilenameForDisplay(filename: string): string {
  return filename.replace(DECEPTIVE_CHARACTERS, escapeControlChar);
}

/**
 * Covers the control characters including line breaks, the line and paragraph separators, and the
 * marks, embeddings, overrides and isolates that set the writing direction. Without the `g` flag
 * only the first one in a name would be replaced.
 */
const DECEPTIVE_CHARACTERS = /[\x00-\x1f\x7f-\x9f\u200e\u200f\u2028-\u202e\u2066-\u2069]/g;
