/** Between the cells of the screen and the places in a text. */

import { cpLen, cpSlice, toCodePoints } from '../../text/textWidth.ts';
import type { DOMElement } from '../renderer/elements.ts';
import { measureElementPosition } from '../renderer/measureElement.ts';
import { logicalPosToOffset } from '../textBuffer/textPositions.ts';
import type { TextBuffer } from '../textBuffer/useTextBuffer.ts';
import { getRowWidth } from '../textBuffer/visualLayout.ts';

/** Where a laid-out element stands on the screen. */
export function getAbsolutePosition(
  node: DOMElement | null | undefined,
): { top: number; left: number } | undefined {
  if (!node) return undefined;
  const { x: left, y: top } = measureElementPosition(node);
  return { top, left };
}

export interface CursorView {
  hasMeasured: boolean;
  showCursor: boolean;
  cursorVisualRow: number;
  cursorVisualCol: number;
  scrollVisualRow: number;
  /** The rows that are drawn. */
  linesToRender: readonly string[];
  /** Cells before the text. */
  prefixWidth: number;
}

export interface PhysicalCursorPosition {
  readonly x: number;
  readonly y: number;
}

/**
 * The cell of the real cursor, which input methods write at. It is computed when it is read: the
 * layout of this frame comes later.
 */
export function getPhysicalCursorPosition(
  node: DOMElement | null | undefined,
  view: CursorView,
): PhysicalCursorPosition | undefined {
  if (!view.showCursor || !view.hasMeasured || !node) return undefined;
  const row = view.cursorVisualRow - view.scrollVisualRow;
  const column = getRowWidth(cpSlice(view.linesToRender[row] ?? '', 0, view.cursorVisualCol));
  return {
    get x() {
      return (getAbsolutePosition(node)?.left ?? 0) + view.prefixWidth + column;
    },
    get y() {
      return (getAbsolutePosition(node)?.top ?? 0) + row + 1;
    },
  };
}

type ClickedText = Pick<TextBuffer, 'lines' | 'allVisualLines' | 'visualToLogicalMap'>;

/** The offset that a click selects: the near side of the character that was hit. */
export function visualClickToOffset(
  { lines, allVisualLines, visualToLogicalMap }: ClickedText,
  absoluteVisualRow: number,
  clickVisualCol: number,
): number | undefined {
  const place = visualToLogicalMap[absoluteVisualRow];
  if (!place) return undefined;
  const [line, startColumn] = place;
  const characters = toCodePoints(allVisualLines[absoluteVisualRow] ?? '');
  const column = startColumn + findClickedIndex(characters, clickVisualCol);
  return logicalPosToOffset(lines, line, Math.min(column, cpLen(lines[line] ?? '')));
}

function findClickedIndex(characters: readonly string[], clickedCell: number): number {
  let cell = 0;
  for (const [index, character] of characters.entries()) {
    const width = getRowWidth(character);
    if (width <= 0) continue;
    if (clickedCell < cell + width) {
      const isRightHalf = clickedCell - cell >= Math.ceil(width / 2);
      return isRightHalf ? skipZeroWidth(characters, index + 1) : index;
    }
    cell += width;
  }
  return characters.length;
}

function skipZeroWidth(characters: readonly string[], start: number): number {
  let index = start;
  while (index < characters.length && getRowWidth(characters[index] ?? '') <= 0) index++;
  return index;
}
