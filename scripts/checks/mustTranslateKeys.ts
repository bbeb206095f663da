import { getFlattenedSchema } from '@tarn-code/cli/config/settingsSchema/settingsSchema';
import { getLanguageSettingsOptions } from '@tarn-code/cli/i18n/detectLanguage';
import {
  BUILTIN_COMMANDS,
  type BuiltinCommandRow,
} from '@tarn-code/cli/slashCommands/registry/builtinCommands';
import { SOURCE_NAMES } from '@tarn-code/cli/ui/dialogs/mcp/mcpServerList';

/** The texts that `t` gets from tables, where the translation check can't see them by itself. */
export const mustTranslateKeys: readonly string[] = [
  ...BUILTIN_COMMANDS.flatMap(textsOfCommand),
  ...labelsOfSettings(),
  ...Object.values(SOURCE_NAMES),
];

function textsOfCommand(command: BuiltinCommandRow): string[] {
  const { description, argumentHint, subCommands = [] } = command;
  return [description, argumentHint ?? [], subCommands.flatMap(textsOfCommand)].flat();
}

function labelsOfSettings(): string[] {
  const languages = new Set(getLanguageSettingsOptions().map(({ label }) => label));
  return Object.values(getFlattenedSchema())
    .flatMap(({ options = [] }) => options.map(({ label }) => label))
    .filter(label => label === 'Auto' || !languages.has(label));
}
