/*
 * Holds a table of colours and derives from it what the interface and the code highlighter draw.
 * The constructor resolves the semantic colours once, so a later change to the table would not
 * reach them, while getClassColor resolves at each call. Both ways go through draw, which gives
 * undefined for a colour that is missing or does not resolve.
 */
import { resolveColor } from './colorNames.ts';

export type ThemeType = 'dark' | 'light' | 'custom';

/** Each colour is "#" with 3 or 6 digits, or a name. */
export interface ColorsTheme {
  type: ThemeType;
  Background: string;
  Foreground: string;
  LightBlue: string;
  AccentBlue: string;
  AccentPurple: string;
  AccentCyan: string;
  AccentGreen: string;
  AccentYellow: string;
  AccentRed: string;
  AccentYellowDim: string;
  AccentRedDim: string;
  /** Behind the lines of a diff. */
  DiffAdded: string;
  DiffRemoved: string;
  Comment: string;
  Gray: string;
  /** Two or three. */
  GradientColors: readonly string[];
}

/**
 * The fields that hold exactly one colour. The custom theme check accepts these by name and treats
 * the gradient separately.
 */
export type ColorField = Exclude<keyof ColorsTheme, 'type' | 'GradientColors'>;

/** A colour in a form that the toolkit draws; nothing leaves the terminal's own. */
type DrawnColor = string | undefined;

/** What colours are for. The interface reads these and not the table. */
export interface SemanticColors {
  text: { primary: DrawnColor; secondary: DrawnColor; link: DrawnColor; accent: DrawnColor };
  background: { primary: DrawnColor };
  border: { default: DrawnColor };
  ui: {
    comment: DrawnColor;
    diffAdded: DrawnColor;
    diffRemoved: DrawnColor;
    /**
     * Holds only the colours that could be resolved, so it can be shorter than the table's list.
     */
    gradient: readonly string[];
  };
  status: {
    success: DrawnColor;
    warning: DrawnColor;
    warningDim: DrawnColor;
    error: DrawnColor;
    errorDim: DrawnColor;
  };
}

export class Theme {
  /** Shown to users, and stored in their settings. */
  readonly name: string;
  readonly type: ThemeType;
  readonly colors: ColorsTheme;
  readonly semanticColors: SemanticColors;
  /** Of text outside any highlighting class. */
  readonly defaultColor: DrawnColor;
  /**
   * Keys lack the "hljs-" prefix, because getClassColor strips it before the lookup.
   */
  readonly #classColors: Readonly<Record<string, string>>;

  /** `classColors` names what differs from the usual colours of the highlighting classes. */
  constructor(name: string, colors: ColorsTheme, classColors: Record<string, string> = {}) {
    this.name = name;
    this.type = colors.type;
    this.colors = colors;
    this.semanticColors = deriveSemanticColors(colors);
    this.defaultColor = draw(colors.Foreground);
    this.#classColors = classColors;
  }

  /** Of a class such as "hljs-keyword" or "keyword". */
  getClassColor(className: string): DrawnColor {
    const name = className.replace(/^hljs-/, '');
    // An entry here wins even when its colour can't be drawn: the result is then undefined, and
    // the usual field is not consulted. Checking own keys keeps a class called "constructor" from
    // finding an inherited member.
    if (Object.hasOwn(this.#classColors, name)) return draw(this.#classColors[name]);
    const field = Object.hasOwn(CLASS_FIELDS, name) ? CLASS_FIELDS[name] : undefined;
    // A class in neither table gives undefined and not defaultColor, so the caller can tell the
    // two apart.
    return field && draw(this.colors[field]);
  }
}

/**
 * Some uses share a field: Gray colours both secondary text and the border, so changing it moves
 * both.
 */
function deriveSemanticColors(colors: ColorsTheme): SemanticColors {
  return {
    text: {
      primary: draw(colors.Foreground),
      secondary: draw(colors.Gray),
      link: draw(colors.AccentBlue),
      accent: draw(colors.AccentPurple),
    },
    background: { primary: draw(colors.Background) },
    border: { default: draw(colors.Gray) },
    ui: {
      comment: draw(colors.Comment),
      diffAdded: draw(colors.DiffAdded),
      diffRemoved: draw(colors.DiffRemoved),
      gradient: colors.GradientColors.flatMap(color => draw(color) ?? []),
    },
    status: {
      success: draw(colors.AccentGreen),
      warning: draw(colors.AccentYellow),
      warningDim: draw(colors.AccentYellowDim),
      error: draw(colors.AccentRed),
      errorDim: draw(colors.AccentRedDim),
    },
  };
}

function draw(color: string | undefined): DrawnColor {
  return color ? resolveColor(color) : undefined;
}

/**
 * Sends each highlighting class to a field of the table, so a theme without classColors still
 * colours code. For "hljs-string" the name is "string", the field is AccentGreen, and the result
 * is that theme's own AccentGreen.
 */
const CLASS_FIELDS: Readonly<Record<string, ColorField>> = {
  keyword: 'AccentPurple',
  literal: 'AccentPurple',
  operator: 'AccentCyan',
  built_in: 'AccentCyan',
  type: 'AccentCyan',
  class: 'AccentCyan',
  title: 'AccentBlue',
  function: 'AccentBlue',
  section: 'AccentBlue',
  link: 'AccentBlue',
  name: 'AccentBlue',
  tag: 'AccentBlue',
  attr: 'LightBlue',
  attribute: 'LightBlue',
  property: 'LightBlue',
  'selector-tag': 'AccentPurple',
  'selector-class': 'LightBlue',
  'selector-id': 'LightBlue',
  'selector-attr': 'LightBlue',
  'selector-pseudo': 'LightBlue',
  string: 'AccentGreen',
  regexp: 'AccentGreen',
  addition: 'AccentGreen',
  quote: 'Comment',
  comment: 'Comment',
  doctag: 'Comment',
  meta: 'Comment',
  number: 'AccentYellow',
  symbol: 'AccentYellow',
  bullet: 'AccentYellow',
  variable: 'AccentRed',
  'template-variable': 'AccentRed',
  'template-tag': 'AccentRed',
  deletion: 'AccentRed',
};
