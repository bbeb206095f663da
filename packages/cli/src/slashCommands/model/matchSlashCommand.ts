import { parseSlashCommand } from './parseSlashCommand.ts';
import type { SlashCommand } from './slashCommand.ts';

/**
 * Whether a submitted text is meant as a command. It never asks the disk: a folder `/model` would
 * hide the command.
 */
export function isSlashCommand(text: string): boolean {
  return /^\s*\/(?![/*])[^\s/]*(?:\s|$)/.test(text) || isBtwCommand(text);
}

/** A question beside the conversation, which leaves no trace in it. */
export function isBtwCommand(text: string): boolean {
  return /^\s*[/?]btw(?:\s|$)/.test(text);
}

/** Whether a submission reaches the model, and so uses up what waits to be announced to it. */
export function consumesContextAnnouncementLatch(
  prompt: string,
  options: { slashCommands: readonly SlashCommand[]; shellModeActive: boolean },
): boolean {
  if (prompt === '' || isBtwCommand(prompt)) return false;
  if (!isSlashCommand(prompt)) return !options.shellModeActive;
  return parseSlashCommand(prompt, options.slashCommands).commandToExecute?.modelInvocable === true;
}

export interface MidInputCommand {
  token: string;
  /** In code points, like the cursor. */
  startPos: number;
  partialCommand: string;
}

/** The command name that is being typed behind other text, with the cursor at its end. */
export function findMidInputSlashCommand(
  input: string,
  cursorOffset: number,
): MidInputCommand | null {
  const characters = Array.from(input);
  const before = characters.slice(0, cursorOffset).join('');
  const partialCommand = /\s\/([\w:-]*)$/.exec(before)?.[1];
  const continues = /^[\w:-]/.test(characters[cursorOffset] ?? '');
  if (partialCommand === undefined || continues) return null;
  const startPos = cursorOffset - 1 - partialCommand.length;
  return { token: `/${partialCommand}`, startPos, partialCommand };
}

export interface SlashCommandMatch {
  /** What is missing of the name. */
  suffix: string;
  fullCommand: string;
  command: SlashCommand;
  argumentHint?: string;
}

/** The command that a partial name in the middle of a text most likely means. */
export function getBestSlashCommandMatch(
  partial: string,
  commands: readonly SlashCommand[],
  recentUse: ReadonlyMap<string, { usedAt: number }> = new Map(),
): SlashCommandMatch | null {
  if (!partial) return null;
  const usedAt = ({ name }: SlashCommand) => recentUse.get(name)?.usedAt ?? 0;
  const [best] = commands
    .filter(command => canCompleteMidInput(command) && continuesName(partial, command))
    .sort(
      (a, b) =>
        (b.completionPriority ?? 0) - (a.completionPriority ?? 0) ||
        usedAt(b) - usedAt(a) ||
        a.name.localeCompare(b.name),
    );
  if (!best) return null;
  const { name, argumentHint } = best;
  return {
    suffix: name.slice(partial.length),
    fullCommand: name,
    command: best,
    ...(argumentHint && { argumentHint }),
  };
}

/** Behind other text a name is a hint for the model, so it must be one that the model can use. */
function canCompleteMidInput({ modelInvocable, userInvocable, hidden }: SlashCommand): boolean {
  return modelInvocable === true && userInvocable !== false && !hidden;
}

function continuesName(partial: string, { name, argumentHint }: SlashCommand): boolean {
  if (name === partial && !argumentHint) return false;
  return name.toLowerCase().startsWith(partial.toLowerCase());
}

export interface SlashCommandToken {
  start: number;
  end: number;
  /** As typed. */
  commandName: string;
  valid: boolean;
}

/** Everything in a text that looks like a command, and whether it is one where it stands. */
export function findSlashCommandTokens(
  text: string,
  commands: readonly SlashCommand[],
): SlashCommandToken[] {
  const byName = commandsByName(commands);
  const stack = { end: 0, size: 0 };
  return Array.from(text.matchAll(COMMAND_TOKEN), match => {
    const commandName = match[1] ?? '';
    const start = match.index;
    const end = start + match[0].length;
    const command = byName.get(commandName.toLowerCase());
    const isStacked =
      command !== undefined &&
      isStackable(command) &&
      stack.size < MAX_STACKED_SKILLS &&
      text.slice(stack.end, start).trim() === '';
    if (isStacked) {
      stack.end = end;
      stack.size++;
    }
    const isAtLineStart = start === 0 || text[start - 1] === '\n';
    const valid = isAtLineStart
      ? command !== undefined && command.userInvocable !== false && !command.hidden
      : isStacked || command?.modelInvocable === true;
    return { start, end, commandName, valid };
  });
}

const COMMAND_TOKEN = /(?<!\S)\/([\w:-]+)(?!\S)/g;

/** One line can begin with several skills, which then work on the same request. */
export const MAX_STACKED_SKILLS = 5;

export function isStackable({ kind, userInvocable, hidden }: SlashCommand): boolean {
  return kind === 'skill' && userInvocable !== false && !hidden;
}

/** Drawn with every key press, for a list that changes rarely. */
function commandsByName(commands: readonly SlashCommand[]): ReadonlyMap<string, SlashCommand> {
  let byName = namesOfLists.get(commands);
  if (!byName) {
    byName = new Map(
      commands.flatMap(command =>
        [command.name, ...(command.altNames ?? [])].map(
          name => [name.toLowerCase(), command] as const,
        ),
      ),
    );
    namesOfLists.set(commands, byName);
  }
  return byName;
}

const namesOfLists = new WeakMap<readonly SlashCommand[], ReadonlyMap<string, SlashCommand>>();
