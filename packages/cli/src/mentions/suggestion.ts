/** One row of the completion list. */
export interface Suggestion {
  label: string;
  /** What is written into the prompt. */
  value: string;
  description?: string;
  /** More can be typed behind it, so no blank follows. */
  isDirectory?: boolean;
  /** The tab it belongs to. */
  category?: SuggestionCategory;
  /** Where it comes from, in a word. */
  sourceBadge?: string;

  // Of slash commands
  commandKind?: string;
  source?: string;
  sourceLabel?: string;
  argumentHint?: string;
  matchedAlias?: string;
  supportedModes?: readonly string[];
  modelInvocable?: boolean;
  submitOnAccept?: boolean;
  /** What was typed is not the beginning of its name. */
  isGuess?: boolean;
}

export type SuggestionCategory = 'file' | 'session' | 'extension' | 'mcp';

export const MAX_SUGGESTIONS_TO_SHOW = 8;

export interface SuggestionWindow<Row> {
  visible: readonly Row[];
  startIndex: number;
  hasMoreAbove: boolean;
  hasMoreBelow: boolean;
}

/** The rows that are drawn: once the list scrolls, the active one is the last of them. */
export function suggestionWindow<Row>(
  suggestions: readonly Row[],
  activeIndex: number,
  limit = MAX_SUGGESTIONS_TO_SHOW,
): SuggestionWindow<Row> {
  const lastStart = Math.max(0, suggestions.length - limit);
  const wanted = activeIndex <= 0 ? 0 : activeIndex - limit + 1;
  const startIndex = Math.max(0, Math.min(wanted, lastStart));
  const end = startIndex + limit;
  return {
    visible: suggestions.slice(startIndex, end),
    startIndex,
    hasMoreAbove: startIndex > 0,
    hasMoreBelow: end < suggestions.length,
  };
}
