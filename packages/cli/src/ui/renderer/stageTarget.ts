/** The terminal behind standard output, as far as a stage needs it. */

/** What the stage needs of the terminal behind standard output. */
export interface StageTarget {
  columns: number;
  rows: number;
  /** Asks the terminal instead of waiting for its signal. Not every platform has it. */
  _refreshSize?: () => void;
  on(event: 'resize', listener: () => void): unknown;
  off(event: 'resize', listener: () => void): unknown;
}

export interface StageOptions {
  synchronizes?: boolean;
  /** For screen readers the toolkit draws in another way, which is passed on as it is. */
  isPlain?: boolean;
}

/** A terminal without a window says 0. */
export function getColumns({ columns }: Pick<StageTarget, 'columns'>): number {
  return columns || 80;
}

export function getRows({ rows }: Pick<StageTarget, 'rows'>): number {
  return rows || 24;
}
