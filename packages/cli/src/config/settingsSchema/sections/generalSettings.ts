/*
 * Declares the settings for languages, editor, updates, the co-author and voice input. The
 * interface languages come from `getLanguageSettingsOptions`, both for the choices on show and for
 * the check of a value. Several keys of this section are also named in `SETTINGS_DIALOG_ORDER`;
 * one renamed only here would lose its place and move behind the fixed ones.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { getLanguageSettingsOptions } from '../../../i18n/detectLanguage.ts';
import { choice, flag, mixed, section, text } from '../settingDefinition.ts';

/** Which texts name the agent as co-author. */
export type CoAuthorSetting = boolean | { commit?: boolean; pr?: boolean };

/**
 * `autoUpdate` is the one setting here that a workspace file cannot set, as it installs software.
 * The voice language and the file with terms have no default, so "not set" can be told apart from
 * a choice.
 */
export const generalSettings = section('General', 'Languages, editor and updates.', {
  language: choice<string, 'auto'>(
    'Language',
    'The language of the interface.',
    getLanguageSettingsOptions(),
    { default: 'auto', showInDialog: true, accepts: isLanguage },
  ),
  outputLanguage: text(
    'Output language',
    'The language in which the model answers, such as German; "auto" follows your prompts.',
    {
      default: 'auto',
      showInDialog: true,
    },
  ),
  outputStyle: text('Output style', 'How the model phrases its answers.', {
    default: 'default',
    showInDialog: true,
  }),
  preferredEditor: text('Preferred editor', 'The editor that opens files and long prompts.', {
    terminalOnly: true,
    showInDialog: true,
  }),
  vimMode: flag('Vim mode', 'Edit prompts with the keys of vim.', {
    default: false,
    terminalOnly: true,
    showInDialog: true,
  }),
  autoUpdate: flag(
    'Automatic update',
    'Install a newer version of Tarn Code when a session has ended.',
    { default: false, terminalOnly: true, showInDialog: true, workspaceRestricted: true },
  ),
  gitCoAuthor: mixed<CoAuthorSetting, true>(
    'Git co-author',
    'Name the agent as co-author in commits and pull requests, and note its share of a commit in refs/notes/tarn-attribution; { "commit": true, "pr": false } for one of both.',
    {
      default: true,
      // Only the outer shape is tested; the members of an object are not looked at.
      // `readPlainParameters` later passes the value through `normalizeGitCoAuthor`.
      accepts: value => typeof value === 'boolean' || isRecord(value),
      accepted: 'true, false or an object with "commit" and "pr"',
    },
  ),
  voice: section('Voice input', 'Speaking a prompt instead of typing it.', {
    enabled: flag('Voice input', 'Dictate prompts. It also needs a voice model.', {
      default: true,
      showInDialog: true,
    }),
    mode: choice(
      'Voice mode',
      'How a dictation starts and ends.',
      [
        { value: 'tap', label: 'Press the key to begin, and again to end' },
        { value: 'hold', label: 'Speak while the key is held' },
      ],
      { default: 'tap', showInDialog: true },
    ),
    language: text(
      'Voice language',
      'The language that is spoken, such as German or de; "auto" leaves it to the model.',
    ),
    keytermsFile: text(
      'File with terms',
      'Words that the voice model should know, one a line. Without it, .tarn/keyterms.txt of the project.',
    ),
  }),
});

/** Their names are read without regard to case. */
function isLanguage(value: unknown): boolean {
  // `String` makes a value of any type comparable, and trimming lets " DE " count as "de".
  const wanted = String(value).trim().toLowerCase();
  // The option is lowered as well, or one with capitals could never equal the lowered input.
  return getLanguageSettingsOptions().some(option => option.value.toLowerCase() === wanted);
}
