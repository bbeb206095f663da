/** Shares the text that one answer may bring back among its calls, before they choose what to show. */
import { type AnswerBudgetConfig, getAnswerBudget } from '../../models/answerBudget.ts';
import { Kind } from '../../tools/base/toolTypes.ts';
import type { CallEntry } from './callEntry.ts';
import { allocateTextBudget, getResponseTextLength } from './responseBudget.ts';
import { isCompleted } from './toolCallRecords.ts';

/** Cut afterwards, a result would lose lines that it still claims to show. */
export async function shareAnswerBudget(
  config: AnswerBudgetConfig,
  entries: readonly CallEntry[],
): Promise<void> {
  const budget = getAnswerBudget(config);
  if (budget === Number.POSITIVE_INFINITY) return;
  const estimates = entries.map(estimateText);
  // Asked again for each call that waits for the ones before it, so mostly there is nothing to wait for.
  const wanted = estimates.every(isKnown) ? estimates : await Promise.all(estimates);
  const allowances = allocateTextBudget(wanted, budget);
  // Estimates may be too low, so room that no call has asked for is open to all of them.
  const left = budget - allowances.reduce((sum, allowance) => sum + allowance, 0);
  entries.forEach((entry, index) => {
    entry.textRoom = (allowances[index] ?? 0) + left;
  });
}

function estimateText({ call }: CallEntry): number | Promise<number> {
  if (isCompleted(call)) {
    return call.response.contentLength ?? getResponseTextLength(call.response.responseParts);
  }
  const invocation = 'invocation' in call ? call.invocation : undefined;
  const kind = 'tool' in call ? call.tool?.kind : undefined;
  const usual = kind && BRIEF_KINDS.has(kind) ? BRIEF_TEXT : USUAL_TEXT;
  return invocation?.estimateText?.().then(length => length ?? usual) ?? usual;
}

function isKnown(estimate: number | Promise<number>): estimate is number {
  return typeof estimate === 'number';
}

const USUAL_TEXT = 5_000;
/** They answer in a sentence, or with the lines around a change. */
const BRIEF_KINDS: ReadonlySet<Kind> = new Set([Kind.Edit, Kind.Think, Kind.Delete, Kind.Move]);
const BRIEF_TEXT = 500;
