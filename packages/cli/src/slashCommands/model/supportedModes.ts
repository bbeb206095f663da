import type { CommandExecutionMode, CommandKind, SlashCommand } from './slashCommand.ts';

/** The modes in which a command is offered. An empty list offers it nowhere. */
export function getEffectiveSupportedModes(
  command: Pick<SlashCommand, 'kind' | 'supportedModes'>,
): readonly CommandExecutionMode[] {
  return command.supportedModes ?? MODES_OF_KIND[command.kind] ?? ['interactive'];
}

export const ALL_MODES = ['interactive', 'non_interactive', 'acp'] as const;

/** A built-in command that can answer in text says so itself. */
const MODES_OF_KIND: Readonly<Partial<Record<CommandKind, readonly CommandExecutionMode[]>>> = {
  file: ALL_MODES,
  skill: ALL_MODES,
  'mcp-prompt': ALL_MODES,
};
