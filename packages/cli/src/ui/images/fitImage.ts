/** In pixels. */
export interface ImageSize {
  width: number;
  height: number;
}

/** In cells of the terminal. */
export interface FittedShape {
  widthCells: number;
  rows: number;
}

/** The width of a cell, divided by its height. */
export function getCellAspectRatio(env: NodeJS.ProcessEnv): number {
  const ratio = Number(env['TARN_CODE_TERMINAL_CELL_ASPECT_RATIO']);
  return ratio >= 0.1 && ratio <= 2 ? ratio : 0.5;
}

/** For diagrams: as wide as the text, since their labels have to be read. */
export function fitImageToTerminal(
  { width, height }: ImageSize,
  contentWidth: number,
  availableTerminalHeight: number | undefined,
  env: NodeJS.ProcessEnv,
): FittedShape {
  const widthCells = clamp(contentWidth, 16, 120);
  const naturalRows = Math.ceil((height / width) * widthCells * getCellAspectRatio(env));
  const rowLimit = clamp(availableTerminalHeight ?? 32, 4, 60);
  return { widthCells, rows: clamp(naturalRows, 4, rowLimit) };
}

/** For pictures: small ones stay small, and none takes more than half of the screen. */
export function fitInlineImage(
  { width, height }: ImageSize,
  contentWidth: number,
  availableTerminalHeight: number | undefined,
  screenRows: number,
  env: NodeJS.ProcessEnv,
): FittedShape {
  const rowsPerCell = (height / width) * getCellAspectRatio(env);
  const rowLimit = Math.floor(Math.min(availableTerminalHeight ?? screenRows, screenRows / 2));
  const widthLimit = Math.min(contentWidth, MAX_INLINE_WIDTH, Math.ceil(width / PIXELS_PER_CELL));
  const widthCells = Math.max(
    1,
    Math.min(widthLimit, Math.floor(Math.max(1, rowLimit) / rowsPerCell)),
  );
  return {
    widthCells,
    rows: clamp(Math.round(widthCells * rowsPerCell), 1, Math.max(1, rowLimit)),
  };
}

const MAX_INLINE_WIDTH = 80;
const PIXELS_PER_CELL = 8;

function clamp(value: number, lowest: number, highest: number): number {
  return Math.min(highest, Math.max(lowest, value));
}
