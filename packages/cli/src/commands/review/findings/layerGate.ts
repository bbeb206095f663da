/** Which layers of a modelled system nobody has walked through although the change touches it. */
import { markProse } from '../agents/agentBudgets.ts';
import type { AgentWork } from '../agents/agentWork.ts';
import type { PlanReport } from '../diff/planTypes.ts';
import { readLayerReceipts } from './layerReceipts.ts';
import {
  EXAMPLE_CLAUSE,
  LAYER_RECEIPT_LINE,
  SHELL_MODEL_DOMAIN,
  SHELL_MODEL_LAYERS,
} from './layerTaxonomy.ts';

export function layerAuditGate(
  plan: Pick<PlanReport, 'repositoryContext'>,
  work: readonly AgentWork[],
): { unreviewed: string[] } {
  if (!plan.repositoryContext?.domains.includes(SHELL_MODEL_DOMAIN)) return { unreviewed: [] };
  // Whoever has not read the diff has walked through nothing.
  const returns = work.filter(({ key, accepted }) => key.startsWith('audit-') && accepted);
  if (returns.length === 0) return { unreviewed: [] };
  const covered = new Set(
    returns.flatMap(({ accepted }) =>
      readLayerReceipts(accepted?.finalText ?? '')
        .filter(({ clause }) => substantiveClause(clause))
        .map(({ id }) => id),
    ),
  );
  return { unreviewed: SHELL_MODEL_LAYERS.map(({ id }) => id).filter(id => !covered.has(id)) };
}

/** Whether somebody who writes this has looked at something. */
export function substantiveClause(clause: string): boolean {
  const text = clause.replace(/\s+/g, ' ').trim();
  // Code in a line has left a placeholder, so the example is compared without it.
  const example = EXAMPLE_CLAUSE.toLowerCase().replace(/^.*`\s*/, '');
  if (text === '' || text.toLowerCase().includes(example)) return false;
  const rest = text.replace(FILLER, ' ').replace(/\s+/g, ' ').trim();
  return NAMED_OBJECT.test(rest) || (rest.match(HAN) ?? []).length >= 4 || rest.length >= 20;
}

const FILLER =
  /\b(?:no (?:issues?|problems?|findings?)(?: found)?|looks? (?:good|fine|ok)|all (?:good|fine|ok)|(?:fully|carefully|thoroughly) (?:checked|reviewed|walked|examined)|checked|reviewed|n\/a|ok|done)\b/gi;
// Matches `src/a.ts`, `readWord`, `read_word`, `readWord()` and `IFS=x`.
const NAMED_OBJECT = /[\w-]\/[\w./-]|\b[a-z]+[A-Z]|\w_\w|\w\(\)|\w\.[a-z]{1,4}\b|\b[A-Z]{2,}=/;
const HAN = /\p{Script=Han}/gu;

/** For a report that is shown to somebody else. */
export function stripLayerReceiptLines(finalText: string): string {
  return markProse(finalText)
    .filter(({ line, isProse }) => !isProse || !LAYER_RECEIPT_LINE.test(line))
    .map(({ line }) => line)
    .join('\n');
}
