/*
 * Describes what the terminal interface can be told to show, and the shapes of the values that are
 * more than a switch, a number or a text. The shapes exist for the compiler only: at run time the
 * `accepts` functions make a rough check, and the reader has to tell the variants apart. `onlyOff`
 * has to stand above `uiSettings`, since the table uses it while the module loads.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { choice, flag, map, mixed, number, onlyTo, section, text } from '../settingDefinition.ts';

/**
 * `type` tells the two objects apart. The table lets through null and any record, so a value from
 * a file may still lack `type` or `command`, although this type promises them.
 */
export type StatusLineSetting =
  | null
  | {
      type: 'command';
      command: string;
      /** Seconds. */
      refreshInterval?: number;
      respectUserColors?: boolean;
      hideContextIndicator?: boolean;
    }
  | {
      type: 'preset';
      useThemeColors?: boolean;
      items?: string[];
      hideContextIndicator?: boolean;
    };

/** Colours by their name in the theme's table; what is missing comes from the default theme. */
export interface CustomThemeSetting {
  name?: string;
  type?: string;
  GradientColors?: string[];
  /**
   * The index signature has to admit the type of every named field, or TypeScript rejects the
   * interface: a list because of `GradientColors`, undefined because the fields are optional.
   */
  [color: string]: string | string[] | undefined;
}

/** The art itself, or a file beside the settings file that holds it. */
export type BannerArt = string | { path: string };

// A project must not spend its users' money.
const onlyOff = onlyTo(false, false);

/**
 * `promptSuggestions` and `speculation` cost money, so both rank by `onlyOff`: false or a missing
 * value gives 1, true gives 0. A workspace that says true where the user has said nothing would go
 * from 1 to 0, which is looser and therefore not allowed, while its false holds even against a
 * user's true. A new setting that spends money needs the same mark.
 */
export const uiSettings = section(
  'Interface',
  'What the terminal interface shows.',
  {
    renderer: choice<'classic' | 'native', 'classic'>(
      'Renderer',
      'Which terminal interface starts. The native one scrolls, selects and colours by itself; it needs Node.js 26.9 or newer.',
      [
        { value: 'classic', label: 'Classic' },
        { value: 'native', label: 'Native' },
      ],
      { default: 'classic', showInDialog: true, requiresRestart: true },
    ),
    theme: text('Theme', 'The colour theme.', { default: 'auto', showInDialog: true }),
    customThemes: map<CustomThemeSetting>('Custom themes', 'Colour themes of your own.', {
      entries: 'records',
    }),
    statusLine: mixed<StatusLineSetting>('Status line', 'A line below the prompt.', {
      // Null has to be named here as a value of its own; it is not the same as a missing key,
      // which no check sees.
      accepts: value => value === null || isRecord(value),
      accepted: 'null or an object',
    }),
    hideBanner: flag('Hide banner', 'Start without the banner.', {
      default: false,
      showInDialog: true,
    }),
    hideTips: flag('Hide tips', 'Show no tips.', { default: false, showInDialog: true }),
    hideWindowTitle: flag('Hide window title', "Leave the terminal window's title alone.", {
      default: false,
      showInDialog: true,
    }),
    // The older way to say the same as `hideWindowTitle`.
    showStatusInTitle: flag('Window title', "Off: leave the terminal window's title alone.", {
      undocumented: true,
    }),
    showToolCallArgs: flag('Show tool arguments', 'Show the arguments of each tool call.', {
      default: false,
      showInDialog: true,
    }),
    useTerminalBuffer: flag(
      'Screen of its own',
      'Show the conversation on a screen of its own, with scrolling and selecting by mouse.',
      { default: false, showInDialog: true, requiresRestart: true },
    ),
    promptSuggestions: flag(
      'Suggest prompts',
      'Propose a likely next prompt in the empty input; Tab takes it. This sends requests that you have not typed, and they cost money.',
      { default: false, showInDialog: true, strictness: onlyOff },
    ),
    speculation: flag(
      'Work ahead',
      'Begin to work on the suggested prompt, in a copy of your files, before you send it. Needs prompt suggestions. This sends whole turns that you have not asked for, and they cost money.',
      { default: false, showInDialog: true, strictness: onlyOff },
    ),
    customAsciiArt: mixed<BannerArt | { small?: BannerArt; large?: BannerArt }>(
      'Banner art',
      'A drawing of your own for the banner.',
      {
        // A record may be one drawing with a `path` or a pair of `small` and `large`. This check
        // does not tell them apart, so their reader must.
        accepts: value => typeof value === 'string' || isRecord(value),
        accepted: 'a text or an object',
      },
    ),
    customBannerTitle: text('Banner title', 'The title in the banner.'),
    customBannerSubtitle: text('Banner subtitle', "The line below the banner's title."),
    history: section('History', 'How a resumed session is shown.', {
      collapseOnResume: flag('Collapse on resume', 'Fold the old history of a resumed session.', {
        default: false,
        showInDialog: true,
      }),
      collapsePreviewCount: number('Preview entries', 'Entries that stay visible when folded.', {
        default: 0,
        range: [0],
        showInDialog: true,
      }),
    }),
  },
  { terminalOnly: true },
);
