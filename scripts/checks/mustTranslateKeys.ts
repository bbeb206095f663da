/*
 * Gathers display texts from the tables of commands, settings, hooks, providers and others into
 * one list, built once when the module loads. The helpers flatten nested rows and drop what is
 * absent. A text may occur in several tables, so whoever needs each one once has to remove the
 * repeats, as checkTranslations.ts does with a `Set`.
 */
import { getDialogSettingKeys } from '@tarn-code/cli/config/settingsSchema/keyLists';
import { getFlattenedSchema } from '@tarn-code/cli/config/settingsSchema/settingsSchema';
import { getLanguageSettingsOptions } from '@tarn-code/cli/i18n/detectLanguage';
import {
  BUILTIN_COMMANDS,
  type BuiltinCommandRow,
} from '@tarn-code/cli/slashCommands/registry/builtinCommands';
import { findSettableKeys } from '@tarn-code/cli/slashCommands/settings/settingsListing';
import { SOURCE_NAMES } from '@tarn-code/cli/ui/dialogs/mcp/mcpServerList';
import { TURN_TEXTS } from '@tarn-code/core/engine/conversation/turnTexts';
import { HOOK_EVENT_NAMES } from '@tarn-code/core/hooks/hookTypes';
import { ALL_PROVIDERS } from '@tarn-code/core/models/providerSetup/providerCatalogue';

/** The texts that `t` gets from tables, where the translation check can't see them by itself. */
export const mustTranslateKeys: readonly string[] = [
  ...BUILTIN_COMMANDS.flatMap(textsOfCommand),
  ...labelsOfSettings(),
  ...textsOfSettingsDialogs(),
  ...findSettableKeys().map(({ definition: { description, label } }) => description || label),
  ...Object.values(SOURCE_NAMES),
  ...Object.values(TURN_TEXTS),
  ...ALL_PROVIDERS.map(({ description }) => description),
  ...ALL_PROVIDERS.flatMap(({ baseUrl }) =>
    Array.isArray(baseUrl) ? baseUrl.map(({ label }) => label) : [],
  ),
];

function textsOfCommand(command: BuiltinCommandRow): string[] {
  const { description, argumentHint, subCommands = [] } = command;
  // A missing hint becomes `[]`, which `flat` removes. Each call returns a flat list, so one level
  // is enough at any depth: `[A, B, [C, D]]` gives `[A, B, C, D]`.
  return [description, argumentHint ?? [], subCommands.flatMap(textsOfCommand)].flat();
}

function labelsOfSettings(): string[] {
  const languages = new Set(getLanguageSettingsOptions().map(({ label }) => label));
  // Labels that are also language options are left out, except `Auto`, which stays even if it is
  // among them.
  return Object.values(getFlattenedSchema())
    .flatMap(({ options = [] }) => options.map(({ label }) => label))
    .filter(label => label === 'Auto' || !languages.has(label));
}

/** What the dialogs say of settings, their sections, and the events of hooks. */
function textsOfSettingsDialogs(): string[] {
  const schema = getFlattenedSchema();
  const shown = getDialogSettingKeys().flatMap(key => {
    // The section is what stands before the first dot: `a.b.c` gives `a`. A key without a dot
    // takes the label of `model`.
    const section = key.includes('.') ? key.replace(/\..*/, '') : 'model';
    return [schema[key]?.label, schema[key]?.description, schema[section]?.label];
  });
  const events = HOOK_EVENT_NAMES.map(event => schema[`hooks.${event}`]?.description);
  // Keys of the same section bring its label again and again, hence the `Set`. Unknown keys and
  // missing texts have left `undefined` behind, which goes here.
  return [...new Set([...shown, ...events])].filter(text => text !== undefined);
}
