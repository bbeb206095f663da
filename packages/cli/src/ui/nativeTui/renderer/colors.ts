/*
 * Turns the colours of components into the toolkit's own and keeps them. `toColor` and
 * `toBackground` differ in what an absent colour means: the default foreground, or full
 * transparency. Each colour is made once and then shared, so nobody may change the object he gets.
 */
import type { RGBA } from '@opentui/core';
import { toolkit } from './loadToolkit.ts';

/** Colours as the components name them: of the terminal's palette, or in full. */
export function toColor(color: string | number | undefined): RGBA {
  if (color === undefined) return getDefault('foreground');
  const known = colors.get(color);
  if (known) return known;
  const made = makeColor(color);
  colors.set(color, made);
  return made;
}

/** Behind a text: nothing lets the terminal's own through. */
export function toBackground(color: string | number | undefined): RGBA {
  return color === undefined ? getDefault('background') : toColor(color);
}

const colors = new Map<string | number, RGBA>();
/**
 * Filled at first use and not on import, since `toolkit` is there only after it has been loaded.
 */
const defaults: { foreground?: RGBA; background?: RGBA } = {};

function getDefault(kind: 'foreground' | 'background'): RGBA {
  defaults[kind] ??=
    kind === 'foreground' ? toolkit.RGBA.defaultForeground() : toolkit.RGBA.fromValues(0, 0, 0, 0);
  return defaults[kind];
}

function makeColor(color: string | number): RGBA {
  const { RGBA } = toolkit;
  if (typeof color === 'number') return RGBA.fromIndex(color);
  if (color.startsWith('#')) return RGBA.fromHex(color);
  // `hasOwn` keeps names that each object inherits, such as `constructor`, from being taken for
  // colours.
  const index = Object.hasOwn(PALETTE, color) ? PALETTE[color] : undefined;
  // A name that the palette does not know is drawn in the default foreground instead of failing.
  return index === undefined ? getDefault('foreground') : RGBA.fromIndex(index);
}

const PALETTE: Readonly<Record<string, number>> = {
  black: 0,
  red: 1,
  green: 2,
  yellow: 3,
  blue: 4,
  magenta: 5,
  cyan: 6,
  white: 7,
  gray: 8,
  grey: 8,
  blackBright: 8,
  redBright: 9,
  greenBright: 10,
  yellowBright: 11,
  blueBright: 12,
  magentaBright: 13,
  cyanBright: 14,
  whiteBright: 15,
};
