/** Jupyter notebooks: as a text for the model, and what it takes to write one back in its own style. */
import { type FileHandle, readFile } from 'node:fs/promises';
import { stripVTControlCharacters } from 'node:util';
import { isRecord } from '../../utils/json/isRecord.ts';
import { readWholeHandle } from './textRange.ts';

/**
 * In a list each line carries its own line feed, so the lines are joined with nothing between
 * them.
 */
export type NotebookText = string | string[];

export interface NotebookOutput {
  output_type?: string;
  text?: NotebookText;
  data?: Record<string, unknown>;
  ename?: string;
  evalue?: string;
  traceback?: string[];
  [key: string]: unknown;
}

export interface NotebookCell {
  cell_type?: string;
  id?: string;
  source?: NotebookText;
  metadata?: Record<string, unknown>;
  outputs?: NotebookOutput[];
  [key: string]: unknown;
}

export interface Notebook {
  cells: NotebookCell[];
  metadata?: Record<string, unknown>;
  nbformat?: number;
  nbformat_minor?: number;
  /**
   * Fields not named here stay on the parsed object, so writing it back doesn't lose them.
   */
  [key: string]: unknown;
}

export interface NotebookReadResult {
  content: string;
  isTruncated: boolean;
}

export interface NotebookJsonFormat {
  /** A number of spaces, or the indentation itself when it holds tabs. */
  indent?: number | string;
  trailingNewline: boolean;
}

export function parseNotebook(text: string): Notebook {
  // JSON.parse rejects a byte order mark, so it is taken off first.
  const value: unknown = JSON.parse(text.replace(/^\ufeff/, ''));
  if (typeof value !== 'object' || value === null) {
    throw new Error('Invalid notebook: expected a JSON object');
  }
  if (!hasCells(value)) throw new Error('Invalid notebook: missing cells array');
  // Cells are checked to be objects and no further. Their fields may still have other types than
  // declared, which is why the functions below test sources and outputs before use.
  const strange = value.cells.findIndex(cell => !isRecord(cell));
  if (strange >= 0) throw new Error(`Invalid notebook: cell at index ${strange} is not an object`);
  return value;
}

/** Fails for a file that is no valid notebook. */
export async function readNotebookWithMetadata(
  file: string | FileHandle,
  signal?: AbortSignal,
): Promise<NotebookReadResult> {
  const bytes = await (typeof file === 'string'
    ? readFile(file, { signal })
    : readWholeHandle(file, signal));
  return describeNotebook(parseNotebook(bytes.toString('utf8')));
}

function describeNotebook(notebook: Notebook): NotebookReadResult {
  const { cells } = notebook;
  const language = getNotebookLanguage(notebook);
  if (cells.length === 0) return { content: '(empty notebook)', isTruncated: false };
  const pieces = [`Jupyter Notebook (${language}, ${cells.length} cells)`];
  let total = pieces[0]?.length ?? 0;
  for (const [index, cell] of cells.entries()) {
    const text = processCell(cell, index);
    // The 2 stands for the blank line that joins the pieces.
    total += text.length + 2;
    // Tested before the cell is added, so cells are shown whole or not at all. If the fourth of 10
    // cells doesn't fit, the note speaks of 7 remaining cells and points jq at index 3, which
    // counts from 0 as this loop does. A first cell that is too long leaves just the title and the
    // note.
    if (total > MAX_NOTEBOOK_OUTPUT_CHARS) {
      pieces.push(
        `... [${cells.length - index} remaining cells truncated, total ${cells.length} cells. Use shell to inspect: cat <path> | jq '.cells[${index}:]']`,
      );
      return { content: pieces.join('\n\n'), isTruncated: true };
    }
    pieces.push(text);
  }
  return { content: pieces.join('\n\n'), isTruncated: false };
}

export function getNotebookLanguage({ metadata }: Notebook): string {
  const { kernelspec, language_info: languageInfo } = metadata ?? {};
  const ofKernel = isRecord(kernelspec) && kernelspec['language'];
  const ofLanguage = isRecord(languageInfo) && languageInfo['name'];
  // The kernel's language wins over the language info; a missing, empty or non-text value falls
  // through to the next.
  for (const name of [ofKernel, ofLanguage]) {
    if (typeof name === 'string' && name) return name;
  }
  return 'python';
}

/** The id under which the model sees a cell, and names it in an edit. */
export function getCellDisplayId(cell: NotebookCell, index: number): string {
  // An empty id counts as none. The fallback depends on the position, so it shifts when cells are
  // inserted or removed before it.
  return cell.id || `cell-${index}`;
}

/** Two cells that the model couldn't tell apart by their shown ids. */
export function isAmbiguousCellId({ cells }: Notebook, id: string): boolean {
  // This happens with repeated ids, and when a real id looks like a position: a first cell with
  // the id cell-1 clashes with a second cell that has none.
  return cells.filter((cell, index) => getCellDisplayId(cell, index) === id).length > 1;
}

/** The format has had ids since 4.5. */
export function shouldGenerateCellIds({
  nbformat = 0,
  nbformat_minor: minor = 0,
}: Notebook): boolean {
  return nbformat > 4 || (nbformat === 4 && minor >= 5);
}

export function makeCellId(notebook: Notebook): string | undefined {
  if (!shouldGenerateCellIds(notebook)) return undefined;
  // Shown ids are compared, including those made from positions, and the lowest free number is
  // taken. The new cell must be added before the next id is made, or the same one comes out again.
  const used = new Set(notebook.cells.map(getCellDisplayId));
  let number = 1;
  while (used.has(`tarn-cell-${number}`)) number++;
  return `tarn-cell-${number}`;
}

export function processOutput(output: NotebookOutput): string {
  // Removes terminal codes such as the colours in tracebacks, after overwritten lines have been
  // dropped.
  return stripVTControlCharacters(readOutput(output));
}

export function inferNotebookJsonFormat(text: string): NotebookJsonFormat {
  // The white space before the first quoted key on its own line is the indentation of one level.
  // JSON on a single line has none, and the indent stays unset.
  const [, indent] = /\n([ \t]+)"/.exec(text) ?? [];
  const trailingNewline = text.endsWith('\n');
  if (!indent) return { trailingNewline };
  // JSON.stringify takes either form as its third argument.
  return { indent: /^ +$/.test(indent) ? indent.length : indent, trailingNewline };
}

/** Whether the source of a cell inserted at this index is a list of lines, as its neighbours' is. */
export function inferInsertedCellSourceArrayStyle(notebook: Notebook, index: number): boolean {
  // The cell before the gap decides; at index 0 there is none, so the cell now standing there
  // does. A neighbour without a source leaves it to the whole notebook.
  const neighbour = notebook.cells[index - 1] ?? notebook.cells[index];
  if (neighbour?.source !== undefined) return Array.isArray(neighbour.source);
  return inferNotebookSourceArrayStyle(notebook);
}

export function inferNotebookSourceArrayStyle({ cells }: Notebook): boolean {
  const sources = cells.flatMap(({ source }) => (source === undefined ? [] : [source]));
  // The programs that write notebooks use lists.
  return sources.length === 0 || sources.some(source => Array.isArray(source));
}

export function toNotebookSource(source: string, preferArray: boolean): NotebookText {
  if (!preferArray) return source;
  // Keeps each line feed with its line, so joining the list gives the source back: a, line feed, b
  // becomes two entries, the first ending in the line feed. An empty source matches nothing and
  // becomes an empty list.
  return source.match(/[^\n]*\n|[^\n]+$/g) ?? [];
}

export function joinNotebookText(text: unknown): string {
  if (Array.isArray(text)) return text.filter(line => typeof line === 'string').join('');
  return typeof text === 'string' ? text : '';
}

function processCell(cell: NotebookCell, index: number): string {
  const outputs = Array.isArray(cell.outputs) ? cell.outputs : [];
  // Entries that are no objects and outputs without text are dropped, so the heading appears only
  // when something follows it.
  const shown = outputs.filter(isRecord).map(processOutput).filter(Boolean);
  return [
    `[${getCellDisplayId(cell, index)}] ${cell.cell_type ?? 'raw'}`,
    joinNotebookText(cell.source),
    ...(shown.length > 0 ? ['Output:', ...shown] : []),
  ].join('\n');
}

function readOutput(output: NotebookOutput): string {
  const { output_type: type, data = {}, ename, evalue, traceback } = output;
  switch (type) {
    case 'stream':
      return dropOverwrittenText(joinNotebookText(output.text));
    case 'execute_result':
    case 'display_data': {
      // Plain text is preferred; without it the kinds of data are named, as in [non-text output:
      // image/png]. With no data at all the result is empty and processCell leaves it out.
      const text = joinNotebookText(data['text/plain']);
      if (text) return text;
      const types = Object.keys(data).map(sanitizeMimeType).join(', ');
      return types && `[non-text output: ${types}]`;
    }
    case 'error':
      return [ename, evalue, Array.isArray(traceback) && traceback.join('\n')]
        .filter(Boolean)
        .join(': ');
    default:
      return '';
  }
}

/** A progress bar writes its line again and again; people only see the last state. */
function dropOverwrittenText(text: string): string {
  // Cuts each line up to its last carriage return that has text behind it: 10%, 50% and 100%
  // written over each other leave 100%. A return right before a line feed stays, so Windows line
  // ends survive, and so does one at the very end of the text.
  return text.replace(/^[^\n]*\r(?=[^\r\n])/gm, '');
}

/** The names come from the file, and may be anything. */
function sanitizeMimeType(type: string): string {
  // Without brackets, spaces and line breaks a name can't end the bracketed note early or add
  // lines to it.
  return type.replace(/[^\w.+/-]/g, '').slice(0, 100);
}

function hasCells(value: object): value is Notebook {
  return 'cells' in value && Array.isArray(value.cells);
}

/**
 * Counted in string length, with the title but without the closing note.
 */
export const MAX_NOTEBOOK_OUTPUT_CHARS = 100_000;
