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
