/*
 * Turns slash commands into the lines of a help view. Commands are first filtered, grouped by
 * source and sorted; the groups are then flattened into headings, signatures, descriptions and
 * subcommands, with a blank line between groups. Signatures, descriptions and subcommand names are
 * sanitized before they are cut, so that the width is measured on what will be shown.
 */
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import { t } from '../../i18n/translate.ts';
import { truncateToWidth } from '../../text/textWidth.ts';
import type { SlashCommand } from '../model/slashCommand.ts';
import {
  type CommandSourceGroup,
  formatSupportedModes,
  getCommandDisplayName,
  getCommandSourceBadge,
  getCommandSourceGroup,
} from '../registry/commandSource.ts';

export interface CommandGroup extends Omit<CommandSourceGroup, 'key'> {
  key: string;
  commands: SlashCommand[];
}

export type CommandHelpLine =
  | { type: 'group'; text: string; count: number }
  | SignatureLine
  | { type: 'description'; text: string }
  | SubcommandsLine
  | { type: 'blank' };

interface SignatureLine {
  type: 'signature';
  text: string;
  /** Where the command comes from and who can use it. */
  meta: string;
  /** Counts through all groups. */
  commandIndex: number;
}

interface SubcommandsLine {
  type: 'subcommands';
  text: string;
}

/** Our own commands, or with `customOnly` all others. */
export function groupCommands(
  commands: readonly SlashCommand[],
  customOnly: boolean,
): CommandGroup[] {
  const groups = new Map<string, CommandGroup>();
  for (const command of commands) {
    if (!command.description || command.hidden) continue;
    const source = getCommandSourceGroup(command);
    // Keeps a command when both sides agree. For a built-in the left side is false, so it stays
    // when `customOnly` is false and is skipped when it is true.
    if ((source.key !== 'built-in') !== customOnly) continue;
    const group = groups.get(source.key);
    if (group) group.commands.push(command);
    else groups.set(source.key, { ...source, commands: [command] });
  }
  const sorted = [...groups.values()].sort((a, b) => a.order - b.order);
  // Sorts in place, which is fine because these arrays were made above; the caller's list keeps
  // its order.
  for (const group of sorted) group.commands.sort((a, b) => a.name.localeCompare(b.name));
  return sorted;
}

/** The help as a flat list, which a view can scroll line by line. */
export function renderCommandLines(
  groups: readonly CommandGroup[],
  width: number,
): CommandHelpLine[] {
  // Counts commands only, in the order in which they are shown, so headings and blank lines do not
  // shift it.
  let commandIndex = 0;
  return groups.flatMap((group, groupIndex) => [
    ...(groupIndex > 0 ? [{ type: 'blank' } as const] : []),
    { type: 'group', text: group.title, count: group.commands.length } as const,
    ...group.commands.flatMap(command => [
      { ...getCommandSignatureLine(command, width), commandIndex: commandIndex++ },
      ...descriptionLines(command, width),
      ...[getCommandSubcommandsLine(command, width) ?? []].flat(),
    ]),
  ]);
}

/**
 * The signature gets 42 percent of the width, rounded down: 33 columns of 80. `meta` is sanitized
 * but not cut.
 */
export function getCommandSignatureLine(
  command: SlashCommand,
  width: number,
): Omit<SignatureLine, 'commandIndex'> {
  const name = getCommandDisplayName(command);
  const signature = command.argumentHint ? `${name} ${command.argumentHint}` : name;
  const meta = [
    getCommandSourceBadge(command),
    formatSupportedModes(command),
    command.modelInvocable ? '[model]' : '',
  ];
  return {
    type: 'signature',
    text: truncateToWidth(sanitizeLine(signature), Math.floor(width * 0.42)),
    meta: sanitizeLine(meta.filter(Boolean).join(' ')),
  };
}

export function getCommandSubcommandsLine(
  { subCommands = [] }: SlashCommand,
  width: number,
): SubcommandsLine | undefined {
  if (subCommands.length === 0) return undefined;
  const names = subCommands.map(({ name }) => name).join(', ');
  // 13 is the length of the English label with its space. At a width of 80 this leaves 76 - 13 =
  // 63 columns for the names.
  const shortened = truncateToWidth(sanitizeLine(names), descriptionWidth(width) - 13);
  return { type: 'subcommands', text: `${t('subcommands:')} ${shortened}` };
}

function descriptionLines({ description }: SlashCommand, width: number): CommandHelpLine[] {
  // A skill may describe itself in several lines.
  const text = truncateToWidth(sanitizeLine(description), descriptionWidth(width));
  // A description of which nothing remains after sanitizing gets no line.
  return text ? [{ type: 'description', text }] : [];
}

function descriptionWidth(width: number): number {
  // The minimum also keeps the space for subcommand names positive, at 7 or more.
  return Math.max(20, width - 4);
}
