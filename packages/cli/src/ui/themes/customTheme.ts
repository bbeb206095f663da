/*
 * Turns a theme that a user wrote into a Theme. validateCustomTheme narrows an unknown value to a
 * CustomTheme or gives an error text, and createCustomTheme then lays the result over a complete
 * base table. Callers must keep that order, since the second function checks nothing itself.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { resolveColor } from './colorNames.ts';
import { type ColorField, type ColorsTheme, Theme } from './theme.ts';

export interface CustomTheme {
  name?: string;
  colors: Partial<Record<ColorField, string>>;
  gradient?: readonly string[];
}

export type ThemeCheck =
  | { theme: CustomTheme; error?: undefined; warning?: string }
  | { theme?: undefined; error: string; warning?: undefined };

/** Reads what a user wrote. A colour that can't be drawn makes the whole theme invalid. */
export function validateCustomTheme(value: unknown): ThemeCheck {
  if (!isRecord(value)) return { error: 'a theme is a record of colours' };
  // `type` is taken out and dropped, so stating one causes no warning; createCustomTheme sets it
  // anyway.
  const { name, type: _type, GradientColors: gradient, ...fields } = value;
  if (name !== undefined && (typeof name !== 'string' || !name.trim())) {
    return { error: '"name" is not a text' };
  }
  const colors: CustomTheme['colors'] = {};
  const unknown: string[] = [];
  for (const [field, color] of Object.entries(fields)) {
    // An unknown field only warns, while a known one with a bad colour rejects the theme: { Grey:
    // 'red' } loads with a warning, { Gray: 'nosuch' } does not load.
    if (!isColorField(field)) unknown.push(field);
    else if (!isColor(color)) return { error: `"${field}" is not a colour` };
    else colors[field] = color;
  }
  if (gradient !== undefined && !isGradient(gradient)) {
    return { error: '"GradientColors" is not a list of two or three colours' };
  }
  const theme = { ...(name && { name }), colors, ...(gradient && { gradient }) };
  return unknown.length > 0
    ? { theme, warning: `unknown fields ${unknown.join(', ')}` }
    : { theme };
}

/** What the user left out comes from `base`. */
export function createCustomTheme(key: string, theme: CustomTheme, base: ColorsTheme): Theme {
  const { name = key, colors, gradient = base.GradientColors } = theme;
  // Order matters: the user's colours override the base, and the last two override the gradient
  // and type that `base` brings along.
  return new Theme(name, { ...base, ...colors, GradientColors: gradient, type: 'custom' });
}

function isColor(value: unknown): value is string {
  return typeof value === 'string' && resolveColor(value) !== undefined;
}

function isGradient(value: unknown): value is string[] {
  return Array.isArray(value) && value.length >= 2 && value.length <= 3 && value.every(isColor);
}

function isColorField(field: string): field is ColorField {
  return Object.hasOwn(COLOR_FIELDS, field);
}

/**
 * The Record type makes the compiler demand an entry for each ColorField.
 */
const COLOR_FIELDS: Readonly<Record<ColorField, true>> = {
  Background: true,
  Foreground: true,
  LightBlue: true,
  AccentBlue: true,
  AccentPurple: true,
  AccentCyan: true,
  AccentGreen: true,
  AccentYellow: true,
  AccentRed: true,
  AccentYellowDim: true,
  AccentRedDim: true,
  DiffAdded: true,
  DiffRemoved: true,
  Comment: true,
  Gray: true,
};
