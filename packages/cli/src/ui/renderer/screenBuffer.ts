import type { AnsiCode } from '@alcalzone/ansi-tokenize';

/** What stands on the screen, readable cell by cell. */
export interface FrameCell extends TextOwner {
  /** Empty in the second column of a wide character. */
  value: string;
  /** On the first column of a wide character. */
  fullWidth: boolean;
  styles: readonly AnsiCode[];
}

interface TextOwner {
  /** False for what the layout has added, such as borders and indentations. */
  selectable: boolean;
  /** The text that it belongs to, which may go on over several rows. */
  flowId: number | null;
}

/** What one text says about the break between its row and the next. */
export interface BoundaryClaim extends TextOwner {
  /** Soft where only the layout breaks the text. */
  kind: 'soft' | 'hard';
  /** What stands there when both rows are joined. */
  joiner: string;
}

export interface ScreenFrame {
  width: number;
  height: number;
  cells: ReadonlyArray<readonly FrameCell[]>;
  /** For each row, by column, the break below it. */
  boundaries: ReadonlyArray<ReadonlyArray<BoundaryClaim | null | undefined>>;
}

/** Whoever produces the frames and can mark a part of them. */
export interface FrameController<Selection> {
  readonly frame: ScreenFrame | undefined;
  setSelection(selection: Selection): void;
  subscribe(listener: () => void): () => void;
}

export interface CellPosition {
  row: number;
  column: number;
}

export function hyperlinkAtCell(
  frame: ScreenFrame,
  { row, column }: CellPosition,
): string | undefined {
  const cells = frame.cells[row];
  const left = cells?.[column - 1];
  const cell = cells?.[column]?.value === '' && left?.fullWidth ? left : cells?.[column];
  for (const style of cell?.styles ?? []) {
    const url = extractUrlFromOsc8Code(style.code);
    if (url) return url;
  }
  return undefined;
}

/** The address in the sequence that opens a link; nothing in the one that closes it. */
export function extractUrlFromOsc8Code(code: string): string | undefined {
  return /\]8;[^;]*;([^\x00-\x1f\x7f-\x9f]*)/.exec(code)?.[1] || undefined;
}
