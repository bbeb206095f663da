/*
 * Builds the dark themes, each from a name and a table with the same set of colour keys. The
 * tables are plain data in which no colour is derived from another, so a gradient that repeats an
 * accent has to be changed along with it. Some themes bring dim accents of their own, and the
 * others spread one shared pair into their table. One theme also passes a third argument, with
 * colours for single kinds of code tokens.
 */
import { type ColorsTheme, Theme } from '../theme.ts';

/** For dim accents beside the bright ones, where a theme has none of its own. */
const DIM_ACCENTS = { AccentYellowDim: '#8B7530', AccentRedDim: '#8B3A4A' } as const;

/**
 * Exported besides the theme that is made from it below, so a change here reaches both.
 */
export const darkColors: ColorsTheme = {
  type: 'dark',
  Background: '#1e1e2e',
  Foreground: '#d6d9e8',
  LightBlue: '#a9cdf2',
  AccentBlue: '#8ab4f8',
  AccentPurple: '#c9a3f5',
  AccentCyan: '#86d8e0',
  AccentGreen: '#a2dba0',
  AccentYellow: '#f3dca6',
  AccentRed: '#f38ba8',
  ...DIM_ACCENTS,
  DiffAdded: '#28402f',
  DiffRemoved: '#47262f',
  Comment: '#8f95b0',
  Gray: '#8f95b0',
  GradientColors: ['#8ab4f8', '#c9a3f5', '#f38ba8'],
};

/**
 * The name is Default, without the Dark of the constant. Whatever finds a theme by its name has to
 * use that.
 */
export const DefaultDark = new Theme('Default', darkColors);

/**
 * Has its own dim accents and so doesn't spread the shared pair. The gradient repeats AccentBlue
 * and AccentCyan.
 */
export const TarnDark = new Theme('Tarn Dark', {
  type: 'dark',
  Background: '#0d1b24',
  Foreground: '#d3e0e6',
  LightBlue: '#a5d4ec',
  AccentBlue: '#67b7e1',
  AccentPurple: '#b9a6ee',
  AccentCyan: '#5fd0c5',
  AccentGreen: '#93cf8a',
  AccentYellow: '#e8c573',
  AccentRed: '#f2877b',
  AccentYellowDim: '#94804d',
  AccentRedDim: '#9c5a53',
  DiffAdded: '#153b2d',
  DiffRemoved: '#44262a',
  Comment: '#7f9aa8',
  Gray: '#7f9aa8',
  GradientColors: ['#67b7e1', '#5fd0c5'],
});

/**
 * Brings its own dim accents too. Here the gradient repeats AccentYellow and AccentRed.
 */
export const AyuDark = new Theme('Ayu Dark', {
  type: 'dark',
  Background: '#0b0e14',
  Foreground: '#c8c5b8',
  LightBlue: '#73b8ff',
  AccentBlue: '#59c2ff',
  AccentPurple: '#d2a6ff',
  AccentCyan: '#95e6cb',
  AccentGreen: '#aad94c',
  AccentYellow: '#ffb454',
  AccentRed: '#f07178',
  AccentYellowDim: '#8a6a3a',
  AccentRedDim: '#8c4a4f',
  DiffAdded: '#1d3320',
  DiffRemoved: '#3d1f24',
  Comment: '#7d8590',
  Gray: '#7d8590',
  GradientColors: ['#ffb454', '#f07178'],
});

/**
 * LightBlue and AccentBlue are the same here, so a difference between those two can't be seen in
 * this theme.
 */
export const AtomOneDark = new Theme('Atom One Dark', {
  type: 'dark',
  Background: '#282c34',
  Foreground: '#abb2bf',
  LightBlue: '#61aeee',
  AccentBlue: '#61aeee',
  AccentPurple: '#c678dd',
  AccentCyan: '#56b6c2',
  AccentGreen: '#98c379',
  AccentYellow: '#e6c07b',
  AccentRed: '#e06c75',
  ...DIM_ACCENTS,
  DiffAdded: '#39544E',
  DiffRemoved: '#562B2F',
  Comment: '#5c6370',
  Gray: '#5c6370',
  GradientColors: ['#61aeee', '#98c379'],
});

/**
 * AccentBlue and AccentCyan share one value, and the gradient runs from AccentPurple to it.
 */
export const Dracula = new Theme('Dracula', {
  type: 'dark',
  Background: '#282a36',
  Foreground: '#f8f8f2',
  LightBlue: '#a4d8f0',
  AccentBlue: '#8be9fd',
  AccentPurple: '#ff79c6',
  AccentCyan: '#8be9fd',
  AccentGreen: '#50fa7b',
  AccentYellow: '#f1fa8c',
  AccentRed: '#ff7a7a',
  ...DIM_ACCENTS,
  DiffAdded: '#22512f',
  DiffRemoved: '#5e2b38',
  Comment: '#94a2cf',
  Gray: '#94a2cf',
  GradientColors: ['#ff79c6', '#8be9fd'],
});

/**
 * The gradient repeats AccentBlue and AccentGreen.
 */
export const GitHubDark = new Theme('GitHub Dark', {
  type: 'dark',
  Background: '#24292e',
  Foreground: '#d1d5da',
  LightBlue: '#9ecbff',
  AccentBlue: '#79b8ff',
  AccentPurple: '#b392f0',
  AccentCyan: '#7ed4e0',
  AccentGreen: '#85e89d',
  AccentYellow: '#ffab70',
  AccentRed: '#f97583',
  ...DIM_ACCENTS,
  DiffAdded: '#1f4a2c',
  DiffRemoved: '#552a2e',
  Comment: '#959da5',
  Gray: '#959da5',
  GradientColors: ['#79b8ff', '#85e89d'],
});

/**
 * Colours for which a theme's table has no key; they serve as token colours of the theme that
 * follows. AccentYellowAlt is near to that theme's AccentYellow but not equal: #f8d000 against
 * #fad000.
 */
const PURPLE_SHADES = {
  AccentYellowAlt: '#f8d000',
  AccentOrange: '#fb9e00',
  AccentPink: '#fa658d',
  AccentLightPurple: '#c991ff',
  AccentDarkPurple: '#6943ff',
  AccentTeal: '#2ee2fa',
} as const;

/**
 * The third argument goes by token names as highlight.js has them, and some share a colour, such
 * as number and literal. Comment and Gray differ here, while the other tables give both the same
 * value, so a mix-up of the two shows only in this theme. The three gradient colours occur nowhere
 * else in its table.
 */
export const ShadesOfPurple = new Theme(
  'Shades Of Purple',
  {
    type: 'dark',
    Background: '#2d2b57',
    Foreground: '#e3dfff',
    LightBlue: '#a0b8ff',
    AccentBlue: '#a599e9',
    AccentPurple: '#ff9df5',
    AccentCyan: '#9effff',
    AccentGreen: '#a5ff90',
    AccentYellow: '#fad000',
    AccentRed: '#ff7f93',
    ...DIM_ACCENTS,
    DiffAdded: '#2c5148',
    DiffRemoved: '#5d2650',
    Comment: '#b3a5f0',
    Gray: '#a9a5cc',
    GradientColors: ['#4d21fc', '#847ace', '#ff628c'],
  },
  {
    keyword: PURPLE_SHADES.AccentOrange,
    title: PURPLE_SHADES.AccentYellowAlt,
    section: PURPLE_SHADES.AccentYellowAlt,
    number: PURPLE_SHADES.AccentPink,
    literal: PURPLE_SHADES.AccentPink,
    type: PURPLE_SHADES.AccentLightPurple,
    class: PURPLE_SHADES.AccentLightPurple,
    // Too dark for text of its own.
    'meta-string': PURPLE_SHADES.AccentDarkPurple,
    built_in: PURPLE_SHADES.AccentTeal,
  },
);

/** The terminal's own colours, without those that many terminals make too dark on black. */
export const ANSI = new Theme('ANSI', {
  type: 'dark',
  Background: 'black',
  Foreground: 'white',
  LightBlue: 'cyan',
  AccentBlue: 'cyan',
  AccentPurple: 'magenta',
  AccentCyan: 'cyan',
  AccentGreen: 'green',
  AccentYellow: 'yellow',
  AccentRed: 'red',
  AccentYellowDim: 'yellow',
  AccentRedDim: 'red',
  DiffAdded: '#003300',
  DiffRemoved: '#4d0000',
  Comment: 'gray',
  Gray: 'gray',
  GradientColors: ['cyan', 'green'],
});

/** For `NO_COLOR`: everything as the terminal draws it by itself. */
export const NoColorTheme = new Theme('NoColor', {
  type: 'dark',
  Background: '',
  Foreground: '',
  LightBlue: '',
  AccentBlue: '',
  AccentPurple: '',
  AccentCyan: '',
  AccentGreen: '',
  AccentYellow: '',
  AccentRed: '',
  AccentYellowDim: '',
  AccentRedDim: '',
  DiffAdded: '',
  DiffRemoved: '',
  Comment: '',
  Gray: '',
  GradientColors: [],
});
