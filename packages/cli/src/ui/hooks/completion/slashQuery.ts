/** What of a slash command is being typed, and where a completion goes. Both interfaces use it. */
import type { SlashCommand } from '../../../slashCommands/model/slashCommand.ts';
import { cpLen } from '../../../text/textWidth.ts';

export interface SlashQuery {
  hasTrailingSpace: boolean;
  /** The word that is being completed. */
  partial: string;
  /** The typed word names a command that has subcommands. */
  exactMatchAsParent: SlashCommand | undefined;
  isArgumentCompletion: boolean;
  /** The command words so far, as typed. */
  commandPathParts: readonly string[];
  leafCommand: SlashCommand | undefined;
  /** What the partial word is matched against. */
  currentLevel: readonly SlashCommand[];
}

/** Columns of the query, in code points; -1 when there is nothing to complete. */
export interface CompletionRange {
  start: number;
  end: number;
}

export function parseSlashQuery(query: string, commands: readonly SlashCommand[]): SlashQuery {
  const text = query.replace(/^\s*\//, '');
  const hasTrailingSpace = /\s$/.test(text);
  const words = text.split(/\s+/).filter(Boolean);
  const completed = hasTrailingSpace ? words : words.slice(0, -1);
  let currentLevel = commands;
  let leafCommand: SlashCommand | undefined;
  const commandPathParts: string[] = [];
  for (const word of completed) {
    const found = currentLevel.find(command => matchesCommandName(command, word));
    if (!found) break;
    leafCommand = found;
    commandPathParts.push(word);
    currentLevel = found.subCommands ?? [];
  }
  const partial = hasTrailingSpace ? '' : (words.at(-1) ?? '');
  const isStuck = commandPathParts.length < completed.length;
  const exact = isStuck
    ? undefined
    : currentLevel.find(command => matchesCommandName(command, partial));
  return {
    hasTrailingSpace,
    // An argument may consist of several words.
    partial: isStuck && leafCommand ? words.slice(commandPathParts.length).join(' ') : partial,
    exactMatchAsParent: exact?.subCommands?.length ? exact : undefined,
    isArgumentCompletion: Boolean(leafCommand?.completion) && currentLevel.length === 0,
    commandPathParts,
    leafCommand,
    currentLevel: isStuck ? [] : currentLevel,
  };
}

export function matchesCommandName({ name, altNames }: SlashCommand, typed: string): boolean {
  const wanted = typed.toLowerCase();
  return [name, ...(altNames ?? [])].some(each => each.toLowerCase() === wanted);
}

export function slashCompletionPositions(
  query: string | null,
  parsed: SlashQuery,
): CompletionRange {
  if (query === null) return { start: -1, end: -1 };
  const end = cpLen(query);
  const { hasTrailingSpace, exactMatchAsParent, partial, isArgumentCompletion } = parsed;
  if (hasTrailingSpace || exactMatchAsParent) return { start: end, end };
  if (partial && isArgumentCompletion) {
    const path = parsed.commandPathParts;
    return { start: cpLen(`/${path.join(' ')}`) + (path.length > 0 ? 1 : 0), end };
  }
  return partial ? { start: end - cpLen(partial), end } : { start: 1, end };
}

/** What stands there is a whole command already, so Return runs it. */
export function isPerfectSlashMatch(parsed: SlashQuery): boolean {
  const { hasTrailingSpace, leafCommand, partial, currentLevel } = parsed;
  if (hasTrailingSpace) return false;
  if (leafCommand && partial === '' && leafCommand.action) return true;
  return currentLevel.some(
    command => command.action !== undefined && matchesCommandName(command, partial),
  );
}
