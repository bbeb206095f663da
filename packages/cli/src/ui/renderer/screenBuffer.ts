/** What stands on the screen, readable cell by cell. */
export interface FrameCell {
  /** Empty in the second column of a wide character. */
  value: string;
  /** On the first column of a wide character. */
  fullWidth: boolean;
  styles: ReadonlyArray<string | { code: string }>;
}

export interface ScreenFrame {
  width: number;
  height: number;
  cells: ReadonlyArray<readonly FrameCell[]>;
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

export class ScreenBuffer<Selection = unknown> {
  private readonly controller: FrameController<Selection>;

  constructor(controller: FrameController<Selection>) {
    this.controller = controller;
  }

  get frame(): ScreenFrame | undefined {
    return this.controller.frame;
  }

  get dimensions(): { width: number; height: number } {
    const { width = 0, height = 0 } = this.frame ?? {};
    return { width, height };
  }

  getCellAt({ row, column }: CellPosition): Pick<FrameCell, 'value' | 'fullWidth'> | undefined {
    const cell = this.frame?.cells[row]?.[column];
    return cell && { value: cell.value, fullWidth: cell.fullWidth };
  }

  lineText(row: number): string {
    const cells = this.frame?.cells[row] ?? [];
    return cells
      .map(({ value }) => value)
      .join('')
      .trimEnd();
  }

  setSelection(selection: Selection): void {
    this.controller.setSelection(selection);
  }

  subscribe(listener: () => void): () => void {
    return this.controller.subscribe(listener);
  }
}

export function hyperlinkAtCell(
  frame: ScreenFrame,
  { row, column }: CellPosition,
): string | undefined {
  const cells = frame.cells[row];
  const left = cells?.[column - 1];
  const cell = cells?.[column]?.value === '' && left?.fullWidth ? left : cells?.[column];
  for (const style of cell?.styles ?? []) {
    const url = typeof style === 'string' ? undefined : extractUrlFromOsc8Code(style.code);
    if (url) return url;
  }
  return undefined;
}

/** The address in the sequence that opens a link; nothing in the one that closes it. */
export function extractUrlFromOsc8Code(code: string): string | undefined {
  return /\]8;[^;]*;([^\x00-\x1f\x7f-\x9f]*)/.exec(code)?.[1] || undefined;
}
