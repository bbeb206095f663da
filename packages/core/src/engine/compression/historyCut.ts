import { isApiUserPrompt } from '../../sessions/resume/turnInterruption.ts';
import type { Content } from '../content/contentTypes.ts';
import { getStartupContextLength } from '../content/startupEntries.ts';
import {
  isSystemReminderContent,
  stripSystemReminderBlocks,
} from '../content/systemReminderTags.ts';
import { estimateContentTokens } from '../content/tokenEstimates.ts';
import { findUserWords } from '../content/userWords.ts';
import { imagePartsInContentReverse } from './recentImages.ts';

export interface HistoryCut {
  /** What the summary replaces, without the engine's own entries before it. */
  older: Content[];
  /** What stays word for word. */
  kept: Content[];
  /** The words of the prompt that is being worked on, when they are not among `kept`. */
  request?: string;
}

export interface CutLimits {
  /** For everything that stays. What is just being sent stays in any case. */
  maxTokens: number;
  /** False when there are too many images: finished turns that hold some then go. */
  mayKeepImages: boolean;
}

/** Nothing when there is nothing worth a summary. */
export function cutHistory(
  history: readonly Content[],
  { maxTokens, mayKeepImages }: CutLimits,
): HistoryCut | undefined {
  const start = findConversationStart(history);
  let cut = findPendingStart(history, start);
  let tokens = estimateContentTokens(history.slice(cut));
  for (let at = cut - 1; at >= start; at--) {
    const entry = history[at]!;
    tokens += estimateContentTokens([entry]);
    if (tokens > maxTokens) break;
    if (!mayKeepImages && imagePartsInContentReverse(entry).length > 0) break;
    if (isApiUserPrompt(entry)) cut = withReminders(history, at, start);
  }

  const older = history.slice(start, cut);
  const kept = history.slice(cut);
  const isAnswering = kept[0]?.role === 'model';
  // A prompt that was too long to be sent has no answer, and would keep all others from being sent.
  const isUnsent = (entry: Content) => !isAnswering && isApiUserPrompt(entry);
  if (!older.some(entry => entry.role === 'model' || isUnsent(entry))) return undefined;
  // The calls that are just being answered stay without the prompt that led to them.
  const request = isAnswering ? findRequest(history, older, start) : undefined;
  return { older, kept, ...(request && { request }) };
}

/** Stands before the words of the request in a summary entry. */
export const REQUEST_MARK = 'The request that is being worked on, in the words of the user:\n';

/** Stands between a request such as "go on" and the one that it is about. */
export const EARLIER_MARK = '\n\nBefore that, the user had said:\n';

/**
 * Behind start-up context and summary. A call right behind them counts as theirs, but it must not be
 * parted from its answer.
 */
function findConversationStart(history: readonly Content[]): number {
  const length = getStartupContextLength(history, { includeCompressed: true });
  return history[length - 1]?.parts?.some(part => part.functionCall) ? length - 1 : length;
}

/** Where that begins which the next request is about: the last prompt, or calls with their answers. */
function findPendingStart(history: readonly Content[], start: number): number {
  let at = history.length;
  while (at > start && history[at - 1]?.role === 'user') at--;
  const run = history.slice(at);
  const prompt = run.findLastIndex(entry => isApiUserPrompt(entry));
  const answer = run.findLastIndex(entry => entry.parts?.some(part => part.functionResponse));
  if (prompt > answer) return withReminders(history, at + prompt, start);
  if (answer >= 0) while (at > start && history[at - 1]?.role === 'model') at--;
  return at;
}

/** Reminders go before the prompt that they were made for. */
function withReminders(history: readonly Content[], prompt: number, start: number): number {
  let at = prompt;
  while (at > start && isSystemReminderContent(history[at - 1]!)) at--;
  return at;
}

/** With what the user has typed while it was worked on: that may have changed everything. */
function findRequest(
  history: readonly Content[],
  older: readonly Content[],
  start: number,
): string | undefined {
  const at = older.findLastIndex(entry => isApiUserPrompt(entry));
  // A long turn may be compressed more than once.
  const carried = history
    .slice(0, start)
    .flatMap(getTexts)
    .find(text => text.startsWith(REQUEST_MARK))
    ?.slice(REQUEST_MARK.length);
  const first = at < 0 ? carried : readPrompt(older[at]!);
  const later = older.slice(at + 1).map(findJoinedWords);
  const request = [first, ...later].filter(Boolean).join('\n\n');
  if (!request || at < 0 || request.length > MAX_POINTER_LENGTH) return request || undefined;
  // A summary that says too little would leave "go on" without a meaning.
  const prompts = older
    .slice(0, at)
    .filter(entry => isApiUserPrompt(entry))
    .map(readPrompt);
  const earlier = [...(carried?.split(EARLIER_MARK).reverse() ?? []), ...prompts].findLast(
    text => text.length > MAX_POINTER_LENGTH,
  );
  return earlier ? `${request}${EARLIER_MARK}${earlier}` : request;
}

/** "Yes, the second one, please." A request that stands for itself is longer. */
const MAX_POINTER_LENGTH = 30;

function readPrompt(prompt: Content): string {
  return stripSystemReminderBlocks(getTexts(prompt).join('\n')).trim();
}

function getTexts({ parts = [] }: Content): string[] {
  return parts.flatMap(({ text }) => text ?? []);
}

/** They stand behind the results of tools that they were sent with. */
function findJoinedWords({ role, parts = [] }: Content): string {
  const results = parts.findLastIndex(part => part.functionResponse);
  if (role !== 'user' || results < 0) return '';
  return findUserWords(parts.slice(results + 1).flatMap(({ text }) => text ?? []));
}
