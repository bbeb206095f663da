import type { SlashCommand } from './slashCommand.ts';

export interface ParsedSlashCommand {
  /** The deepest command that was named. */
  commandToExecute?: SlashCommand;
  args: string;
  /** The names from the root down, whatever other names were typed. */
  canonicalPath: string[];
}

/**
 * Finds the command that a submitted line names, and what is left for it. The files that people name
 * as they like may have blanks in their names.
 */
export function parseSlashCommand(
  query: string,
  commands: readonly SlashCommand[],
): ParsedSlashCommand {
  const text = query.trim().slice(1).trim();
  const spaced = commands.find(
    ({ name }) => name.includes(' ') && `${text} `.startsWith(`${name} `),
  );
  if (spaced) {
    const args = text.slice(spaced.name.length).trim();
    return { commandToExecute: spaced, args, canonicalPath: [spaced.name] };
  }
  const words = text.split(/\s+/).filter(Boolean);
  const canonicalPath: string[] = [];
  let commandToExecute: SlashCommand | undefined;
  let argsStart = 0;
  let level: readonly SlashCommand[] | undefined = commands;
  for (const word of words) {
    const found: SlashCommand | undefined = level && findCommand(word, level);
    if (!found) break;
    commandToExecute = found;
    canonicalPath.push(found.name);
    argsStart = text.indexOf(word, argsStart) + word.length;
    level = found.subCommands;
  }
  if (!commandToExecute) return { args: words.join(' '), canonicalPath };
  return { commandToExecute, args: text.slice(argsStart).trim(), canonicalPath };
}

function findCommand(word: string, level: readonly SlashCommand[]): SlashCommand | undefined {
  return (
    level.find(({ name }) => name === word) ??
    level.find(({ altNames }) => altNames?.includes(word))
  );
}
