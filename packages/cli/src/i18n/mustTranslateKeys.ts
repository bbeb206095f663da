/*
 * Gathers texts as it loads from three sources: the built-in commands with their nested
 * subcommands, the option labels of the settings, and the names of MCP sources.
 */
import { getFlattenedSchema } from '../config/settingsSchema/settingsSchema.ts';
import {
  BUILTIN_COMMANDS,
  type BuiltinCommandRow,
} from '../slashCommands/registry/builtinCommands.ts';
import { SOURCE_NAMES } from '../ui/dialogs/mcp/mcpServerList.ts';
import { getLanguageSettingsOptions } from './detectLanguage.ts';

/** The texts that `t` gets from tables, where the translation check can't see them by itself. */
export const mustTranslateKeys: readonly string[] = [
  ...BUILTIN_COMMANDS.flatMap(textsOfCommand),
  ...labelsOfSettings(),
  ...Object.values(SOURCE_NAMES),
];

function textsOfCommand(command: BuiltinCommandRow): string[] {
  const { description, argumentHint, subCommands = [] } = command;
  // `flat` drops the empty array of a missing hint: a command without one and a plain subcommand
  // give two texts.
  return [description, argumentHint ?? [], subCommands.flatMap(textsOfCommand)].flat();
}

/**
 * "Auto" stands among the names of languages but is a word to translate, so it passes by name.
 */
function labelsOfSettings(): string[] {
  const languages = new Set(getLanguageSettingsOptions().map(({ label }) => label));
  return Object.values(getFlattenedSchema())
    .flatMap(({ options = [] }) => options.map(({ label }) => label))
    .filter(label => label === 'Auto' || !languages.has(label));
}
