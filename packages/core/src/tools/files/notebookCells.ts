/** Changes one cell in the text of a notebook, and no other byte. */
import {
  applyEdits,
  findNodeAtLocation,
  type JSONPath,
  type ModificationOptions,
  modify,
  parseTree,
} from 'jsonc-parser';
import {
  getCellDisplayId,
  inferInsertedCellSourceArrayStyle,
  inferNotebookJsonFormat,
  isAmbiguousCellId,
  makeCellId,
  type Notebook,
  type NotebookCell,
  parseNotebook,
  toNotebookSource,
} from '../../files/content/notebook.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { StructuredToolError } from '../base/toolBase.ts';
import { ToolErrorType } from '../base/toolTypes.ts';

export type NotebookEditMode = 'replace' | 'insert' | 'delete';
export type NotebookCellType = 'code' | 'markdown' | 'raw';

/**
 * In an insertion `cellId` names the cell that the new one follows, and without it the new cell
 * comes first. A missing `cellType` means code for a new cell and leaves the type alone in a
 * replacement. `source` has no effect on a deletion.
 */
export interface CellChange {
  mode: NotebookEditMode;
  cellId?: string;
  cellType?: NotebookCellType;
  source: string;
}

/**
 * Only `text` holds the result. `notebook` is what was parsed before the change, so after an
 * insertion its list still lacks the new cell, and after a deletion it still has the old one.
 */
export interface ChangedNotebook {
  text: string;
  cellId: string;
  cellType?: string;
  notebook: Notebook;
}

export class NotebookEditError extends StructuredToolError {
  constructor(message: string, type: ToolErrorType) {
    super(message, type);
    this.name = 'NotebookEditError';
  }
}

/**
 * Whatever the parser throws becomes one error type with the same message, so a caller can tell a
 * broken notebook from a wrong cell id.
 */
export function readNotebook(text: string): Notebook {
  try {
    return parseNotebook(text);
  } catch (error) {
    throw new NotebookEditError(getErrorMessage(error), ToolErrorType.NOTEBOOK_INVALID_JSON);
  }
}

/**
 * Numbers such as `1.0` or ids of twenty digits would not survive being parsed and written again,
 * so the text is changed in place.
 */
export function changeNotebookCell(text: string, change: CellChange): ChangedNotebook {
  const notebook = readNotebook(text);
  const { mode, source, cellType } = change;
  // For an insertion this is the place of the cell before the new one, so -1 leads to place 0 and
  // a match at 0 leads to place 1.
  const index = resolveTargetIndex(notebook, change.cellId, mode);
  const { indent } = inferNotebookJsonFormat(text);
  // Each call works out its edits against the text it is given, so a second change must start from
  // the result of the first; offsets from an older text would no longer fit.
  const set = (target: string, path: JSONPath, value: unknown, options?: ModificationOptions) =>
    applyEdits(
      target,
      modify(target, path, value, { formattingOptions: getFormat(indent), ...options }),
    );

  if (mode === 'insert') {
    const prefersArray = inferInsertedCellSourceArrayStyle(notebook, index + 1);
    const cell = createNotebookCell(notebook, cellType ?? 'code', source, prefersArray);
    // Without `isArrayInsertion` the library would overwrite the cell that already stands at this
    // place instead of moving it down.
    const changed = set(text, ['cells', index + 1], cell, { isArrayInsertion: true });
    const cellId = getCellDisplayId(cell, index + 1);
    return { text: changed, cellId, cellType: cell.cell_type, notebook };
  }
  const cell = notebook.cells[index] ?? {};
  const cellId = getCellDisplayId(cell, index);
  if (mode === 'delete') {
    const changed = removeCell(text, index);
    return { text: changed, cellId, cellType: cell.cell_type, notebook };
  }
  // A source that was a list of lines stays a list, and one that was a single string stays a
  // string.
  const newSource = toNotebookSource(source, Array.isArray(cell.source));
  let changed = set(text, ['cells', index, 'source'], newSource);
  // These fields are touched only when the type really changes. A replacement that names the same
  // type again keeps the outputs and the execution count of the cell.
  if (cellType && cellType !== cell.cell_type) {
    for (const [name, value] of Object.entries(getTypeFields(cellType))) {
      changed = set(changed, ['cells', index, name], value);
    }
  }
  return { text: changed, cellId, cellType: cellType ?? cell.cell_type, notebook };
}

/** The library would cut into the cell before, where no blank stands behind the last one. */
function removeCell(text: string, index: number): string {
  const list = parseTree(text);
  const { children: cells = [] } = (list && findNodeAtLocation(list, ['cells'])) ?? {};
  const [before, cell, next] = [cells[index - 1], cells[index], cells[index + 1]];
  if (!cell) return text;
  // One comma has to go with the cell. In `[1,2,3]`, taking out the 2 cuts from offset 3 to 5,
  // where the next item starts, and leaves `[1,3]`. Taking out the 3 cuts from 4, the end of the
  // item before, to 6 and leaves `[1,2]`. An only item goes alone and leaves `[]`.
  const start = !next && before ? before.offset + before.length : cell.offset;
  const end = next ? next.offset : cell.offset + cell.length;
  return text.slice(0, start) + text.slice(end);
}

/** -1 for an insertion at the beginning. */
export function resolveTargetIndex(
  notebook: Notebook,
  cellId: string | undefined,
  mode: NotebookEditMode,
): number {
  if (!cellId) {
    if (mode === 'insert') return -1;
    throw new NotebookEditError(
      'cell_id is required for replace and delete operations.',
      ToolErrorType.INVALID_TOOL_PARAMS,
    );
  }
  // This has to come before the search, which would silently take the first match. A cell whose
  // own id is `cell-1` can stand beside one without an id that is shown as `cell-1` because of its
  // place.
  if (isAmbiguousCellId(notebook, cellId)) {
    throw new NotebookEditError(
      `Cell ID "${cellId}" is ambiguous in the rendered notebook. Re-read the notebook and target a stable real cell ID before editing.`,
      ToolErrorType.INVALID_TOOL_PARAMS,
    );
  }
  // The comparison uses the id as it is displayed, so cells without an id of their own can be
  // found too.
  const index = notebook.cells.findIndex((cell, at) => getCellDisplayId(cell, at) === cellId);
  if (index >= 0) return index;
  throw new NotebookEditError(
    `Cell with ID "${cellId}" not found in notebook.`,
    ToolErrorType.NOTEBOOK_CELL_NOT_FOUND,
  );
}

export function createNotebookCell(
  notebook: Notebook,
  cellType: NotebookCellType,
  source: string,
  preferSourceArray: boolean,
): NotebookCell {
  const id = makeCellId(notebook);
  const cell = {
    ...getTypeFields(cellType),
    ...(id && { id }),
    metadata: {},
    source: toNotebookSource(source, preferSourceArray),
  };
  // Notebooks are written with sorted names.
  const fields = Object.entries(cell).filter(([, value]) => value !== undefined);
  // String names keep the order in which they were added, so the sorting decides how the cell is
  // written: `cell_type`, `execution_count`, `id`, `metadata`, `outputs`, `source`. Names within
  // one object are unique, so the comparison needs no case for equal ones.
  return Object.fromEntries(fields.toSorted(([a], [b]) => (a < b ? -1 : 1)));
}

/** Without ids of their own, cells are known by their place, which changes. */
export function hasStableCellIds({ cells }: Notebook): boolean {
  // The filter drops missing ids and the set merges equal ones, so three cells with the ids a, a
  // and none give 1, not 3. A notebook without cells counts as stable.
  const ids = new Set(cells.map(cell => cell.id).filter(Boolean));
  return ids.size === cells.length;
}

/** What only code cells have is `undefined`, which takes it away, for the others. */
function getTypeFields(cellType: NotebookCellType): NotebookCell {
  const isCode = cellType === 'code';
  // A new cell has its `undefined` fields filtered out, while `modify` removes the property from
  // an existing one. A cell that turns into code starts with no count and no outputs.
  return {
    cell_type: cellType,
    execution_count: isCode ? null : undefined,
    outputs: isCode ? [] : undefined,
  };
}

function getFormat(indent: number | string | undefined): ModificationOptions['formattingOptions'] {
  // Without formatting options the library adds its edits with no layout, so a notebook on one
  // line stays on one line.
  if (indent === undefined) return undefined;
  const isTab = typeof indent === 'string';
  return { insertSpaces: !isTab, tabSize: isTab ? 1 : indent, eol: '\n' };
}
