/** The signs of both interfaces. */
export const ICON = {
  CIRCLE_EMPTY: '○',
  CIRCLE_LEFT_HALF: '◐',
  CIRCLE_FILLED: '●',
  BULLSEYE: '◎',
  CROSS: '✗',
  DIAMOND: '◆',
  REFERENCE: '※',
} as const;
