/** Turns a selection on the screen back into the text that was drawn there. */
import type { BoundaryClaim, FrameCell, ScreenFrame } from '../renderer/screenBuffer.ts';

/** Both ends belong to it. Columns and rows count from 0. */
export interface ScreenSelection {
  sx: number;
  sy: number;
  ex: number;
  ey: number;
}

export function getSelectedText(
  frame: ScreenFrame | undefined,
  selection: ScreenSelection,
): string {
  if (!frame) return '';
  let text = '';
  for (let row = selection.sy; row <= selection.ey; row++) {
    text += getRowText(frame, row, selection);
    if (row < selection.ey) text += boundaryJoiner(frame, row, selection);
  }
  return text;
}

/** The first and the last selected column of a row; nothing where there is no such row. */
export function getSelectedColumns(
  frame: Pick<ScreenFrame, 'cells'>,
  row: number,
  { sx, sy, ex, ey }: ScreenSelection,
): { first: number; last: number } | undefined {
  const cells = frame.cells[row];
  if (!cells || row < sy || row > ey) return undefined;
  return {
    first: Math.max(0, row === sy ? sx : 0),
    last: Math.min(cells.length - 1, row === ey ? ex : cells.length - 1),
  };
}

function getRowText(frame: ScreenFrame, row: number, selection: ScreenSelection): string {
  const columns = getSelectedColumns(frame, row, selection);
  if (!columns) return '';
  let text = '';
  let hasGap = false;
  for (const { value, selectable } of frame.cells[row]!.slice(columns.first, columns.last + 1)) {
    if (!selectable) {
      hasGap ||= text !== '';
      continue;
    }
    const needsBlank = hasGap && value !== '' && !/\s$/.test(text) && !/^\s/.test(value);
    text += needsBlank ? ` ${value}` : value;
    hasGap = false;
  }
  return text;
}

/** What stands between a row and the next one: only the rows of one wrapped text are joined. */
export function boundaryJoiner(
  frame: ScreenFrame,
  row: number,
  selection: ScreenSelection,
): string {
  const [flow, ...others] = selectedFlows(frame, row, selection);
  const [next, ...otherNext] = selectedFlows(frame, row + 1, selection);
  if (flow === undefined || flow !== next || others.length + otherNext.length > 0) return '\n';
  const claims = (frame.boundaries[row] ?? []).filter(
    claim => claim?.selectable && claim.flowId === flow,
  ) as BoundaryClaim[];
  const [first, ...rest] = claims;
  if (first?.kind !== 'soft') return '\n';
  const agree = rest.every(({ kind, joiner }) => kind === first.kind && joiner === first.joiner);
  return agree ? first.joiner : '\n';
}

/** The texts that a row shows in its selected part; those of the breaks around it for an empty one. */
export function selectedFlows(
  frame: ScreenFrame,
  row: number,
  selection: ScreenSelection,
): number[] {
  const columns = getSelectedColumns(frame, row, selection);
  if (!columns) return [];
  const collect = (
    owners: ReadonlyArray<Pick<FrameCell, 'selectable' | 'flowId'> | null | undefined>,
  ) =>
    owners
      .slice(columns.first, columns.last + 1)
      .flatMap(owner => (owner?.selectable && owner.flowId !== null ? [owner.flowId] : []));
  const own = collect(frame.cells[row] ?? []);
  const flows =
    own.length > 0
      ? own
      : [...collect(frame.boundaries[row - 1] ?? []), ...collect(frame.boundaries[row] ?? [])];
  return [...new Set(flows)];
}
