import { stringWidth } from '../../../text/textWidth.ts';

/** How a dialog uses the rows that it gets. Both interfaces go by it. */
export interface DialogPlan {
  hasGaps: boolean;
  hasBorder: boolean;
  hasHints: boolean;
  /** What is left for its content, at least one row. */
  bodyRows: number;
}

export interface DialogNeeds {
  hasHints?: boolean;
  hasStatus?: boolean;
  titleRows?: number;
  /** With fewer rows for its content, the dialog does without everything that only looks good. */
  minBodyRows?: number;
}

/** The title, an error and the content stay. Empty rows go first, then the border, then the hints. */
export function planDialog(height: number, needs: DialogNeeds = {}): DialogPlan {
  const { hasHints = true, hasStatus = false, titleRows = 1, minBodyRows = 4 } = needs;
  const plan = { hasGaps: true, hasBorder: true, hasHints };
  const countBodyRows = () =>
    height -
    titleRows -
    (hasStatus ? 1 : 0) -
    (plan.hasGaps ? 1 + (plan.hasHints ? 1 : 0) : 0) -
    (plan.hasBorder ? 2 : 0) -
    (plan.hasHints ? 1 : 0);
  // In a low terminal a row of the content is worth more than a blank one.
  if (countBodyRows() < minBodyRows + SPARE_ROWS) plan.hasGaps = false;
  for (const part of ['hasBorder', 'hasHints'] as const) {
    if (countBodyRows() < minBodyRows) plan[part] = false;
  }
  return { ...plan, bodyRows: Math.max(1, countBodyRows()) };
}

const SPARE_ROWS = 4;

/** The first row to show of rows of which one block must be in sight, moving no more than it must. */
export function followBlock(
  offset: number,
  block: { start: number; length: number },
  rowCount: number,
  visibleRows: number,
): number {
  const last = Math.max(0, rowCount - visibleRows);
  const end = block.start + block.length;
  // Of a block that is too long its beginning counts.
  const lowest = Math.min(block.start, end - visibleRows);
  return Math.min(last, Math.max(0, lowest, Math.min(offset, block.start)));
}

export interface DialogHint {
  /** As it is written on the keyboard. */
  key: string;
  does: string;
}

/** Where there is no room for all of them, those go first that work as in every list. */
export function joinHints(hints: readonly DialogHint[], width: number): string {
  const text = hints.map(({ key, does }) => `${key} ${does}`).join(' · ');
  if (hints.length < 2 || stringWidth(text) <= width) return text;
  return joinHints(hints.slice(1), width);
}
