export interface ParsedCommand {
  /** Without its slash, in small letters. */
  command: string;
  args: string;
}

/** Reads `/new`, and `/cancel please` with what stands behind. */
export function parseCommand(text: string): ParsedCommand | undefined {
  const match = /^\/([\w:-]+)(?:\s+([\s\S]*))?$/.exec(text.trim());
  const [, command, args = ''] = match ?? [];
  return command === undefined ? undefined : { command: command.toLowerCase(), args: args.trim() };
}
