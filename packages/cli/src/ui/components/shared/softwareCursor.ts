/*
 * Picks a light or dark grey cursor to contrast with the background, which is the terminal's own
 * unless the caller passes one.
 */
import { getTerminalBackgroundColor } from '../../terminal/terminalBackground.ts';

/** The colour of the cell in which a text field draws its own cursor. */
export function getSoftwareCursorBackground(
  background: string | undefined = getKnownBackground(),
): string {
  const digits = /^#([\da-f]{2})([\da-f]{2})([\da-f]{2})$/i.exec(background ?? '');
  if (!digits) return LIGHT_CURSOR;
  const [red = 0, green = 0, blue = 0] = digits.slice(1).map(pair => Number.parseInt(pair, 16));
  // The weights add up to 1000, so the result stays within 0 to 255: `#808080` gives 128 and just
  // gets the dark cursor.
  const luminance = (299 * red + 587 * green + 114 * blue) / 1000;
  return luminance >= 128 ? DARK_CURSOR : LIGHT_CURSOR;
}

const LIGHT_CURSOR = '#d0d0d0';
const DARK_CURSOR = '#505050';

function getKnownBackground(): string | undefined {
  const color = getTerminalBackgroundColor();
  if (!color) return undefined;
  // Two digits per channel are what the pattern above demands: 0.02 becomes 5 and then "05".
  const toHex = (part: number) =>
    Math.round(part * 255)
      .toString(16)
      .padStart(2, '0');
  return `#${toHex(color.r)}${toHex(color.g)}${toHex(color.b)}`;
}
