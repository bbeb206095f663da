/** Which slash commands fit what was typed, the likeliest first. Both interfaces use it. */
import { Fzf } from 'fzf';
import type { Suggestion } from '../../../mentions/suggestion.ts';
import type { CompletionItem, SlashCommand } from '../../../slashCommands/model/slashCommand.ts';
import { cpLen } from '../../../text/textWidth.ts';
import type { RecentCommands } from '../../prompt/recentCommands.ts';

export const MatchStrength = {
  EXACT: 3,
  PREFIX: 2,
  SEGMENT_PREFIX: 1,
  FUZZY: 0,
} as const;
export type MatchStrength = (typeof MatchStrength)[keyof typeof MatchStrength];

export interface RankedCommandMatch {
  command: SlashCommand;
  matchStrength: MatchStrength;
  completionPriority: number;
  /** Higher for a command that was used more recently. */
  recentScore: number;
  /** Of the fuzzy matcher, with the place where its match begins. */
  score: number;
  start: number;
  itemLength: number;
  /** The place in the list that was searched. */
  originalIndex: number;
  /** Missing when the name itself has matched. */
  matchedAlias?: string;
}

export function getCommandMatchStrength(
  matchedValue: string,
  query: string,
  start: number,
): MatchStrength {
  const value = matchedValue.toLowerCase();
  const wanted = query.toLowerCase();
  if (value === wanted) return MatchStrength.EXACT;
  if (value.startsWith(wanted)) return MatchStrength.PREFIX;
  const isSegmentPrefix =
    start > 0 && value.startsWith(wanted, start) && isSegmentBoundary(matchedValue, start);
  return isSegmentPrefix ? MatchStrength.SEGMENT_PREFIX : MatchStrength.FUZZY;
}

/** Whether a new word begins at a place of a name. */
export function isSegmentBoundary(name: string, index: number): boolean {
  const before = name[index - 1] ?? '';
  return /[-_:/]/.test(before) || (/[a-z]/.test(before) && /[A-Z]/.test(name[index] ?? ''));
}

/** 1 for a command that was used just now, half as much for each week since then. */
export function getRecentScore(
  name: string,
  recentCommands: RecentCommands | undefined,
  now = Date.now(),
): number {
  const use = recentCommands?.get(name);
  return use ? 0.5 ** (Math.max(0, now - use.usedAt) / WEEK_MS) : 0;
}

const WEEK_MS = 7 * 24 * 60 * 60 * 1_000;

export function createRankedCommandMatch(
  command: SlashCommand,
  matchedValue: string,
  query: string,
  { score, start }: { score: number; start: number },
  originalIndex: number,
  recentCommands?: RecentCommands,
): RankedCommandMatch {
  return {
    command,
    matchStrength: getCommandMatchStrength(matchedValue, query, start),
    completionPriority: command.completionPriority ?? 0,
    recentScore: getRecentScore(command.name, recentCommands),
    score,
    start,
    itemLength: cpLen(matchedValue),
    originalIndex,
    ...(matchedValue !== command.name && { matchedAlias: matchedValue }),
  };
}

export function compareRankedCommandMatches(
  left: RankedCommandMatch,
  right: RankedCommandMatch,
): number {
  return (
    right.matchStrength - left.matchStrength ||
    right.completionPriority - left.completionPriority ||
    Number(left.matchedAlias !== undefined) - Number(right.matchedAlias !== undefined) ||
    right.recentScore - left.recentScore ||
    right.score - left.score ||
    left.start - right.start ||
    left.itemLength - right.itemLength ||
    left.originalIndex - right.originalIndex
  );
}

/** All commands for an empty word; else each that matches by its name or an alias. */
export function rankCommands(
  commands: readonly SlashCommand[],
  query: string,
  recentCommands?: RecentCommands,
): RankedCommandMatch[] {
  const { fzf, byName } = getMatcher(commands);
  const found =
    query === ''
      ? [...byName].flatMap(([item, { command }]) =>
          item === command.name ? { item, score: 0, start: 0 } : [],
        )
      : fzf.find(query);
  const best = new Map<SlashCommand, RankedCommandMatch>();
  for (const { item, score, start } of found) {
    const entry = byName.get(item);
    if (!entry) continue;
    const { command, index } = entry;
    const place = { score, start };
    const match = createRankedCommandMatch(command, item, query, place, index, recentCommands);
    // With nothing typed a short name fits no better than a long one.
    if (query === '') match.itemLength = 0;
    const known = best.get(command);
    if (!known || compareRankedCommandMatches(match, known) < 0) best.set(command, match);
  }
  return [...best.values()].sort(compareRankedCommandMatches);
}

interface CommandMatcher {
  fzf: Fzf<readonly string[]>;
  byName: ReadonlyMap<string, { command: SlashCommand; index: number }>;
}

/** The lists change rarely, and are searched with each key. */
const matchers = new WeakMap<readonly SlashCommand[], CommandMatcher>();

function getMatcher(commands: readonly SlashCommand[]): CommandMatcher {
  let matcher = matchers.get(commands);
  if (!matcher) {
    const byName = new Map<string, { command: SlashCommand; index: number }>();
    for (const command of commands) {
      if (!command.description || command.hidden || command.userInvocable === false) continue;
      for (const name of [command.name, ...(command.altNames ?? [])]) {
        if (!byName.has(name)) byName.set(name, { command, index: byName.size });
      }
    }
    const fzf = new Fzf<readonly string[]>([...byName.keys()], {
      fuzzy: 'v2',
      casing: 'case-insensitive',
    });
    matcher = { fzf, byName };
    matchers.set(commands, matcher);
  }
  return matcher;
}

export function toCommandSuggestion(
  command: SlashCommand,
  matchedAlias?: string,
  includeAliases = false,
): Suggestion {
  const { name, description, argumentHint, kind, source, sourceLabel } = command;
  const { supportedModes, modelInvocable, submitOnAccept } = command;
  return {
    label: getCompletionLabel(command, matchedAlias, includeAliases),
    value: name,
    description,
    commandKind: kind,
    ...(argumentHint && { argumentHint }),
    ...(source && { source }),
    ...(sourceLabel && { sourceLabel, sourceBadge: sourceLabel }),
    ...(matchedAlias && { matchedAlias }),
    ...(supportedModes && { supportedModes }),
    ...(modelInvocable !== undefined && { modelInvocable }),
    ...(submitOnAccept !== undefined && { submitOnAccept }),
  };
}

/** With the alias that was typed, so that the user sees why the command is there. */
export function getCompletionLabel(
  { name, altNames = [] }: SlashCommand,
  matchedAlias?: string,
  includeAliases = false,
): string {
  const aliases = includeAliases ? altNames : matchedAlias ? [matchedAlias] : [];
  return aliases.length > 0 ? `${name} (${aliases.join(', ')})` : name;
}

/** The row for an argument that a command proposes; nothing for one without a value. */
export function toSuggestion(item: string | Partial<CompletionItem>): Suggestion | undefined {
  if (typeof item === 'string') return { label: item, value: item };
  const { value, label = value, description, isDirectory } = item;
  if (!value || label === undefined) return undefined;
  return {
    label,
    value,
    ...(description !== undefined && { description }),
    ...(isDirectory !== undefined && { isDirectory }),
  };
}
