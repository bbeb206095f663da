/** What kind of terminal the program finds. Null means that it gives no answer to that question. */
export interface TerminalTraits {
  foreground: `#${string}` | null;
  background: `#${string}` | null;
  /** Whether it knows the kitty keyboard protocol. */
  keyboardProtocol: boolean;
  /** The parameters of its answer to `CSI c`. */
  deviceAttributes: string | null;
  /** Name and version, asked with `CSI > q`. */
  name: string | null;
  /** Pixels of one character. */
  cellSize: { width: number; height: number } | null;
}

export const MODERN_TERMINAL: TerminalTraits = {
  foreground: '#d0d0d0',
  background: '#101010',
  keyboardProtocol: true,
  deviceAttributes: '?62;22',
  name: 'testkit 1.0',
  cellSize: { width: 8, height: 16 },
};
