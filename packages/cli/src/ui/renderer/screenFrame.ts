/** Reads a drawn frame cell by cell, and finds out which text each cell belongs to. */
import { styledCharsFromTokens, tokenize } from '@alcalzone/ansi-tokenize';
import wrapAnsi from 'wrap-ansi';
import { getCachedStringWidth as stringWidth } from '../../text/textWidth.ts';
import type { TextRow } from '../markdown/wrapText.ts';
import type { DOMElement } from './elements.ts';
import type { BoundaryClaim, FrameCell, ScreenFrame } from './screenBuffer.ts';
import { getTextRows, isDecoration } from './textRows.ts';

/** `element` is any one of the layout from which the lines were drawn. */
export function readScreenFrame(
  lines: readonly string[],
  width: number,
  element: DOMElement | null,
): ScreenFrame {
  const cells = lines.map(line => readCells(line, width));
  const boundaries: Array<Array<BoundaryClaim | null>> = lines.map(() => []);
  // Without an element the cells can still be read, but none is selectable and no row has a break.
  if (element) {
    const everything = { left: 0, top: 0, right: width, bottom: lines.length };
    visit(findRoot(element), 0, 0, everything, { cells, boundaries, flowCount: 0 });
  }
  return { width, height: lines.length, cells, boundaries };
}

/**
 * Gives one cell per column, so an index in the result is a column on the screen. With a width of
 * 5, `a中` becomes `a`, `中`, an empty cell and two blanks. A longer line is not cut.
 */
function readCells(line: string, width: number): FrameCell[] {
  const cells: FrameCell[] = [];
  for (const { value, styles } of styledCharsFromTokens(tokenize(line))) {
    // Even a character without width gets a cell of its own.
    const columns = Math.max(1, stringWidth(value));
    const rest = { styles, selectable: false, flowId: null };
    cells.push({ value, fullWidth: columns > 1, ...rest });
    for (let column = 1; column < columns; column++) {
      cells.push({ value: '', fullWidth: false, ...rest });
    }
  }
  // The toolkit leaves out blanks at the end.
  while (cells.length < width) {
    cells.push({ value: ' ', fullWidth: false, styles: [], selectable: false, flowId: null });
  }
  return cells;
}

interface Area {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/**
 * Shared by the whole walk, which fills in cells and breaks in place.
 */
interface Reading {
  cells: FrameCell[][];
  boundaries: Array<Array<BoundaryClaim | null>>;
  flowCount: number;
}

function findRoot(element: DOMElement): DOMElement {
  let root = element;
  while (root.parentNode) root = root.parentNode;
  return root;
}

/**
 * `left` and `top` are the parent's position on the screen, to which the layout's relative offsets
 * are added. Entries in a static element are skipped, since they are printed above the frame.
 */
function visit(node: DOMElement, left: number, top: number, shown: Area, reading: Reading): void {
  const { yogaNode } = node;
  if (!yogaNode || node.internal_static || isDecoration(node)) return;
  if (yogaNode.getComputedWidth() === 0 || node.style.display === 'none') return;
  const x = left + yogaNode.getComputedLeft();
  const y = top + yogaNode.getComputedTop();
  const rows = node.nodeName === 'ink-text' ? wrapAsDrawn(node) : getTextRows(node);
  // A node that has rows is claimed as one text, and its children are not visited.
  if (rows) {
    claimRows(rows, Math.round(x), Math.round(y), shown, reading);
    return;
  }
  const isClipped = node.style.overflow === 'hidden';
  // The area is cut with that of the parents, so a nested element never shows more than they do.
  const inner = isClipped
    ? {
        left: Math.max(shown.left, x),
        top: Math.max(shown.top, y),
        right: Math.min(shown.right, x + yogaNode.getComputedWidth()),
        bottom: Math.min(shown.bottom, y + yogaNode.getComputedHeight()),
      }
    : shown;
  for (const child of node.childNodes) {
    if (child.nodeName !== '#text') visit(child, x, y, inner, reading);
  }
}

/** Wraps a text that the toolkit has laid out by itself in the same way as the toolkit. */
function wrapAsDrawn(node: DOMElement): TextRow[] {
  const width = node.yogaNode?.getComputedWidth() ?? 0;
  const lines = readNodeText(node).split('\n');
  if (node.style.textWrap !== undefined && node.style.textWrap !== 'wrap') {
    return lines.map(text => ({ text }));
  }
  return lines.flatMap(line => {
    if (stringWidth(line) <= width) return [{ text: line }];
    // Blanks are kept, so the rows joined with an empty joiner give the line back. At a width of
    // 5, `abcdefgh` becomes `abcde` with a joiner and `fgh` without, which marks a hard break.
    const rows = wrapAnsi(line, width, { trim: false, hard: true }).split('\n');
    return rows.map((text, index) => (index < rows.length - 1 ? { text, joiner: '' } : { text }));
  });
}

function readNodeText(node: DOMElement): string {
  return node.childNodes
    .map(child => (child.nodeName === '#text' ? child.nodeValue : readNodeText(child)))
    .join('');
}

/**
 * Gives all rows of one text the same new number, by which they are known to belong together.
 * Where two texts overlap, the one visited later wins.
 */
function claimRows(
  rows: readonly TextRow[],
  x: number,
  y: number,
  shown: Area,
  reading: Reading,
): void {
  const { cells, boundaries } = reading;
  const flowId = reading.flowCount++;
  for (const [index, { text, joiner, lead = 0 }] of rows.entries()) {
    const row = y + index;
    if (row < shown.top || row >= shown.bottom) continue;
    const end = Math.min(shown.right, x + stringWidth(text));
    // The first `lead` columns stay unselectable. With `x` 4, `lead` 2 and a text of 7 cells,
    // columns 6 to 10 are claimed.
    for (let column = Math.max(shown.left, x + lead); column < end; column++) {
      const cell = cells[row]?.[column];
      if (cell) Object.assign(cell, { selectable: true, flowId });
      const claims = boundaries[row];
      if (!claims) continue;
      // An empty joiner still means a soft break, so only `undefined` may count as hard.
      claims[column] = {
        selectable: true,
        flowId,
        ...(joiner === undefined ? { kind: 'hard', joiner: '\n' } : { kind: 'soft', joiner }),
      };
    }
  }
}
