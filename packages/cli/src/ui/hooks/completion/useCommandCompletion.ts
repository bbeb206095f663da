import type { Config } from '@tarn-code/core/config/config';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { unescapePath } from '@tarn-code/core/utils/paths/paths';
import { useEffect, useMemo, useRef, useState } from 'react';
import type { Suggestion, SuggestionCategory } from '../../../mentions/suggestion.ts';
import type { CommandContext, SlashCommand } from '../../../slashCommands/model/slashCommand.ts';
import type { RecentCommands } from '../../prompt/recentCommands.ts';
import type { TextBuffer } from '../../textBuffer/useTextBuffer.ts';
import {
  MatchStrength,
  rankCommands,
  toCommandSuggestion,
  toSuggestion,
} from './commandRanking.ts';
import {
  acceptSuggestion,
  type CompletionTarget,
  findCompletionTarget,
} from './completionTarget.ts';
import {
  type CompletionRange,
  isPerfectSlashMatch,
  parseSlashQuery,
  type SlashQuery,
  slashCompletionPositions,
} from './slashQuery.ts';
import { useActiveRow } from './useActiveRow.ts';
import { useMentionSearch } from './useMentionSearch.ts';

export interface CommandCompletionOptions {
  buffer: TextBuffer;
  config: Config;
  slashCommands: readonly SlashCommand[];
  recentCommands?: RecentCommands | undefined;
  /** For commands that propose their arguments. */
  getCommandContext?: (() => CommandContext) | undefined;
  shellModeActive: boolean;
  isActive: boolean;
}

export interface CommandCompletion {
  suggestions: readonly Suggestion[];
  /** -1 when none is marked. */
  activeIndex: number;
  isLoading: boolean;
  /** Return means the row and not the prompt. */
  takesReturn: () => boolean;
  categories: readonly SuggestionCategory[];
  activeCategory: SuggestionCategory | undefined;
  selectCategory: (index: number) => void;
  select: (step: 1 | -1) => void;
  /** Writes a row into the prompt; the active one if none is given. */
  accept: (index?: number) => Suggestion | undefined;
  /**
   * For a key that comes before its rows. False when they are there already. Return gives `submit`,
   * for when it means the prompt after all. `done` is called behind either.
   */
  acceptWhenFound: (done: () => void, submit?: () => void) => boolean;
  /** Hides the list until the text changes. */
  close: () => void;
}

export function useCommandCompletion(options: CommandCompletionOptions): CommandCompletion {
  const { buffer, config, slashCommands, recentCommands, shellModeActive, isActive } = options;
  const { text, cursorOffset } = buffer;
  // The buffer is always the same object, its text is not.
  const target = useMemo(
    () =>
      isActive && text && cursorOffset > 0
        ? findCompletionTarget(buffer, shellModeActive)
        : undefined,
    [buffer, text, cursorOffset, shellModeActive, isActive],
  );

  const commands = useMemo(
    () =>
      target?.kind === 'slash' && target.isMidInput
        ? slashCommands.filter(command => command.modelInvocable)
        : slashCommands,
    [slashCommands, target],
  );
  const query = target?.kind === 'slash' ? target.query : null;
  const parsed = useMemo(() => parseSlashQuery(query ?? '', commands), [query, commands]);
  const slashRange = useCompletionPositions(query, parsed);
  const isPerfectMatch = usePerfectMatch(parsed);
  const commandRows = useMemo(
    () => (query === null ? [] : suggestCommands(parsed, recentCommands)),
    [query, parsed, recentCommands],
  );
  const argumentRows = useArgumentSuggestions(query, parsed, options.getCommandContext);

  const pattern = target?.kind === 'mention' ? target.pattern : null;
  const mentions = useMentionSearch(config, pattern, isActive && text !== '' && query === null);
  const found =
    target?.kind === 'mention' ? mentions.suggestions : [...commandRows, ...argumentRows];

  const [closedText, setClosedText] = useState<string>();
  const [category, setCategory] = useState<SuggestionCategory>();
  const categories = useMemo(() => [...new Set(found.flatMap(row => row.category ?? []))], [found]);
  const activeCategory = category && categories.includes(category) ? category : undefined;
  const isClosed = closedText === text || target === undefined;
  const suggestions = isClosed
    ? []
    : activeCategory
      ? found.filter(row => row.category === activeCategory)
      : found;
  const active = useActiveRow(text, suggestions.length);
  /** Behind a command that is whole, each row adds a word that it can do without. */
  const addsWord =
    target?.kind === 'slash' &&
    (isPerfectMatch ? parsed.exactMatchAsParent : parsed.partial === '' && parsed.leafCommand);
  /** Return leaves other rows alone, so none is marked before the user chooses it. */
  const isMarked = () => {
    const { index, hasMoved } = active.get();
    return hasMoved || !(addsWord || suggestions[index]?.isGuess);
  };

  const accept = (index = active.get().index): Suggestion | undefined => {
    const suggestion = suggestions[index];
    if (!suggestion || !target) return undefined;
    const range = target.kind === 'mention' ? target : slashRange;
    acceptSuggestion(buffer, target, range, suggestion);
    // Only what he has seen or begun to write does the user want to run.
    return isMarked() ? suggestion : { ...suggestion, submitOnAccept: false };
  };
  const isSearching =
    target?.kind === 'mention' &&
    (mentions.status === 'searching' || mentions.pattern !== target.pattern);
  const takesReturn = () => {
    const { index, hasMoved } = active.get();
    return (
      suggestions.length > 0 &&
      (hasMoved || !isComplete(target, parsed, isPerfectMatch, suggestions[index]))
    );
  };
  const earlyKey = useRef<EarlyKey>(undefined);
  useEffect(() => {
    const key = earlyKey.current;
    // What was drawn may be older than what was typed; the next drawing has the right rows.
    if (isSearching || !key || buffer.text !== text) return;
    earlyKey.current = undefined;
    if (key.text === text) {
      if (key.submit && !takesReturn()) key.submit();
      else accept();
    }
    key.done();
  });

  return {
    suggestions,
    activeIndex: isMarked() ? active.get().index : -1,
    isLoading: !isClosed && target.kind === 'mention' && mentions.isLoading,
    takesReturn,
    categories: isClosed ? [] : categories,
    activeCategory,
    selectCategory: index => setCategory(categories[index]),
    select: step => active.move(step === 1 && !isMarked() ? 0 : step),
    accept,
    acceptWhenFound: (done, submit) => {
      if (buffer.text === text && !isSearching) return false;
      earlyKey.current = { text: buffer.text, submit, done };
      return true;
    },
    close: () => setClosedText(buffer.text),
  };
}

interface EarlyKey {
  /** For which it was meant. */
  text: string;
  submit: (() => void) | undefined;
  done: () => void;
}

export function useCompletionPositions(
  query: string | null,
  parserResult: SlashQuery,
): CompletionRange {
  return useMemo(() => slashCompletionPositions(query, parserResult), [query, parserResult]);
}

export function usePerfectMatch(parserResult: SlashQuery): boolean {
  return useMemo(() => isPerfectSlashMatch(parserResult), [parserResult]);
}

/** Whether the user may be done already, so that Return sends the prompt. */
function isComplete(
  target: CompletionTarget | undefined,
  parsed: SlashQuery,
  isPerfectMatch: boolean,
  active: Suggestion | undefined,
): boolean {
  if (target?.kind === 'mention') {
    const names = active ? [active.label, unescapePath(active.value)] : [];
    const typed = target.pattern.replace(/\/$/, '');
    return typed === '' || names.some(name => name.replace(/\/$/, '') === typed);
  }
  // "/init" may find "/insight", which nobody has begun to write.
  if (active?.isGuess) return true;
  // Without an argument a command may be whole, while "/" alone is none.
  const needsNoMore = parsed.partial === '' && parsed.leafCommand !== undefined;
  // As in a shell: "docs" is meant as it stands, whether or not there is a "docs-old" as well.
  const isPath = active?.isDirectory === true;
  return isPerfectMatch || needsNoMore || isPath || active?.value === parsed.partial;
}

function suggestCommands(
  parsed: SlashQuery,
  recentCommands: RecentCommands | undefined,
): readonly Suggestion[] {
  const { exactMatchAsParent, currentLevel, partial } = parsed;
  const level = exactMatchAsParent?.subCommands ?? currentLevel;
  return rankCommands(level, exactMatchAsParent ? '' : partial, recentCommands).map(
    ({ command, matchedAlias, matchStrength }) => ({
      ...toCommandSuggestion(command, matchedAlias),
      isGuess:
        matchStrength < MatchStrength.PREFIX && !isSlip(partial, matchedAlias ?? command.name),
    }),
  );
}

/** "/mdel" has all letters of "/model" but one. */
function isSlip(typed: string, name: string): boolean {
  return typed.length > 2 && name.length === typed.length + 1;
}

function useArgumentSuggestions(
  query: string | null,
  { leafCommand, isArgumentCompletion, partial }: SlashQuery,
  getCommandContext: (() => CommandContext) | undefined,
): readonly Suggestion[] {
  const [rows, setRows] = useState<readonly Suggestion[]>([]);
  const completion = query !== null && isArgumentCompletion ? leafCommand?.completion : undefined;
  useEffect(() => {
    if (!completion || !getCommandContext) {
      setRows(none => (none.length === 0 ? none : []));
      return undefined;
    }
    let isCurrent = true;
    completion(getCommandContext(), partial)
      .then(items => {
        if (isCurrent) setRows(items.flatMap(item => toSuggestion(item) ?? []));
      })
      .catch(error => logger.debug('A command can not propose its arguments:', error));
    return () => {
      isCurrent = false;
    };
  }, [completion, partial, getCommandContext]);
  return rows;
}

const logger = createDebugLogger('COMPLETION');
