/*
 * Shortens long tool results to save about a given number of tokens. The saving becomes a
 * character budget, which is shared out over one length per part, and a second walk cuts each part
 * to its allowance. Lengths and allowances are matched by position alone, so both walks must visit
 * the parts in the same order.
 */
import { getPlanModeLifecyclePrefix } from '../../tools/planMode/planModeLifecycle.ts';
import type { Content, Part } from '../content/contentTypes.ts';
import { estimateContentTokens } from '../content/tokenEstimates.ts';
import { allocateTextBudget } from '../scheduler/responseBudget.ts';
import { keepBothEnds } from './inputSlimming.ts';

/**
 * For a conversation that a summary could not make short enough: its results are shortened, the
 * longest first. Nothing when they can't save as much, or nearly nothing would be left of them.
 */
export function shortenResults(
  history: readonly Content[],
  tokensToSave: number,
): { history: Content[]; tokensSaved: number } | undefined {
  const lengths = history.flatMap(({ parts = [] }) =>
    parts.map(part => readResultText(part).length),
  );
  const total = lengths.reduce((sum, length) => sum + length, 0);
  // With 60,000 characters and 10,000 tokens to save, 45,000 go and 15,000 may stay.
  const budget = total - Math.ceil(tokensToSave * CHARS_PER_TOKEN);
  const allowances = allocateTextBudget(lengths, budget);
  // Only results that would be cut count. If there are none, this is Infinity, and the entries
  // come back unchanged with nothing saved.
  const smallest = Math.min(
    ...allowances.filter((allowance, index) => allowance < (lengths[index] ?? 0)),
  );
  if (smallest < MIN_CHARS) return undefined;
  let at = 0;
  const shortened = history.map(entry => {
    // The counter also advances for parts without a result, which have length 0 in the list.
    const parts = entry.parts?.map(part => shorten(part, allowances[at++] ?? 0));
    const isChanged = parts?.some((part, index) => part !== entry.parts?.[index]);
    return isChanged ? { ...entry, parts } : entry;
  });
  const tokensSaved = estimateContentTokens(history) - estimateContentTokens(shortened);
  return { history: shortened, tokensSaved };
}

function readResultText({ functionResponse }: Part): string {
  const { output, error } = functionResponse?.response ?? {};
  return [output, error].find(text => typeof text === 'string') ?? '';
}

function shorten(part: Part, maxChars: number): Part {
  const { functionResponse } = part;
  const text = readResultText(part);
  if (!functionResponse || text.length <= maxChars) return part;
  const field = functionResponse.response['output'] === text ? 'output' : 'error';
  // The prefix and the note come on top of maxChars, so a shortened result can exceed its
  // allowance.
  const kept = getPlanModeLifecyclePrefix(functionResponse.name, text) ?? '';
  const shown = `${kept}${keepBothEnds(text.slice(kept.length), maxChars)}\n[Shortened, because the context is nearly full. Ask for a smaller part if you need the rest.]`;
  const response = { ...functionResponse.response, [field]: shown };
  return { ...part, functionResponse: { ...functionResponse, response } };
}

/** Some room for what stands in place of the missing text. */
const CHARS_PER_TOKEN = 4.5;
const MIN_CHARS = 500;
