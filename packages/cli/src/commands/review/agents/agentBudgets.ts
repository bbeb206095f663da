/** How much a reviewer may do, how many rounds there are, and what was left out for lack of room. */
import { cutText } from '@tarn-code/core/utils/text/formatters';
import {
  type ChangeSize,
  effectiveLines,
  isTerritoryFanOut,
  usableLineCount,
} from '../diff/planFacts.ts';

/** How often the change is searched again for what the reviewers have missed. */
export function reverseAuditRoundTier(size: Partial<ChangeSize>, hasDeadline: boolean): number {
  const srcDiffLines = usableLineCount(size.srcDiffLines);
  const diffLines = usableLineCount(size.diffLines);
  if (srcDiffLines === undefined || diffLines === undefined) return LARGE_REVERSE_AUDIT_ROUNDS;
  const plan = { srcDiffLines, diffLines };
  if (effectiveLines(plan) >= HUGE_DIFF_FLOOR) {
    return hasDeadline ? HUGE_REVERSE_AUDIT_ROUNDS : LARGE_REVERSE_AUDIT_ROUNDS;
  }
  return isTerritoryFanOut(plan) ? LARGE_REVERSE_AUDIT_ROUNDS : SMALL_REVERSE_AUDIT_ROUNDS;
}

const SMALL_REVERSE_AUDIT_ROUNDS = 2;
const LARGE_REVERSE_AUDIT_ROUNDS = 4;
const HUGE_REVERSE_AUDIT_ROUNDS = 2;
const HUGE_DIFF_FLOOR = 5_000;

/** What a change of this size is worth to one reviewer, in calls of tools. */
export function planToolBudget(plan: ChangeSize): number {
  return MIN_AGENT_TOOL_BUDGET + Math.floor(effectiveLines(plan) / LINES_PER_TOOL_CALL);
}

/** Reads that a reviewer can't do without come on top. */
export function launchToolBudget(
  planBudget: number,
  territoryLines: number | undefined,
  mandatoryReads: number,
): number {
  const base = clampBudget(sane(planBudget) || MIN_AGENT_TOOL_BUDGET);
  const earned = Math.floor(sane(territoryLines ?? 0) / LINES_PER_TOOL_CALL);
  const allowance =
    territoryLines === undefined
      ? base
      : clampBudget(Math.min(base, MIN_AGENT_TOOL_BUDGET + earned));
  return Math.min(allowance + Math.floor(sane(mandatoryReads)), MAX_TOTAL_TOOL_CALLS);
}

function sane(value: number): number {
  return Number.isFinite(value) && value >= 0 ? value : 0;
}

function clampBudget(calls: number): number {
  return Math.min(Math.max(calls, MIN_AGENT_TOOL_BUDGET), MAX_AGENT_TOOL_BUDGET);
}

const MIN_AGENT_TOOL_BUDGET = 15;
const MAX_AGENT_TOOL_BUDGET = 80;
const LINES_PER_TOOL_CALL = 25;
const MAX_TOTAL_TOOL_CALLS = 120;

/** Stands in each brief. The pattern below reads the line for which it asks. */
export function describeToolBudget(calls: number): string {
  return `## Room

You have about ${calls} calls of tools. Several reads in one answer cost the least time. When the room does not suffice, finish what matters most, and name what you have left out, each on a line of its own:

Budget gap: <what you did not look at>

Without a gap there is no such line.`;
}

const GAP_HINT = /budget\s+gap/i;
// Matches `Budget gap: x`, `- **Budget gap:** x` and `Budget gap: `x``.
const BUDGET_GAP_LINE =
  /^[ \t]*(?:[-*+][ \t]+)?(?:\*\*|__)?budget[ \t]+gap(?:\*\*|__)?[ \t]*[:：](?:\*\*|__)?[ \t]*(`?)(.*)/i;
const PLACEHOLDER_GAP =
  /^(?:none|nothing|n\/?a|no gaps?|-+|<?what you did not look at>?|<.*>|无|没有)$/i;
const DANGEROUS_CHARS =
  /[\x00-\x08\x0b-\x1f\x7f-\x9f\u200b-\u200f\u2028-\u202e\u2060-\u2069\ufeff]/g;
const WRAPPER_PAIRS: ReadonlyArray<readonly [string, string]> = [
  ['**', '**'],
  ['__', '__'],
  ['`', '`'],
  ['"', '"'],
  ['“', '”'],
  ['*', '*'],
  ['_', '_'],
];
const MAX_GAPS_PER_AGENT = 5;
const MAX_GAP_CHARS = 200;

export function stripWrappers(text: string): string {
  for (let stripped = text; ; text = stripped) {
    for (const [open, close] of WRAPPER_PAIRS) {
      const isWrapped = stripped.startsWith(open) && stripped.endsWith(close);
      if (!isWrapped || stripped.length <= open.length + close.length) continue;
      stripped = stripped.slice(open.length, -close.length).trim();
    }
    if (stripped === text) return text;
  }
}

/** What an agent says it has left out. */
export function budgetGapDisclosures(finalText: string): string[] {
  if (!GAP_HINT.test(finalText)) return [];
  const gaps = new Map<string, string>();
  for (const { line, isProse } of markProse(finalText)) {
    if (!isProse || gaps.size >= MAX_GAPS_PER_AGENT) continue;
    const [, tick, found = ''] =
      BUDGET_GAP_LINE.exec(line.replace(DANGEROUS_CHARS, ' ').trimEnd()) ?? [];
    if (tick === undefined || (tick && !found.includes('`'))) continue;
    const gap = stripWrappers((tick + found).trim());
    const normalized = stripTrailingGapChars(gap);
    const compared = stripTrailingGapChars(normalized.replace(/^[(（](.*)[)）]$/s, '$1').trim());
    const key = compared.toLowerCase();
    if (normalized === '' || PLACEHOLDER_GAP.test(compared) || gaps.has(key)) continue;
    gaps.set(key, gap.length > MAX_GAP_CHARS ? `${cutText(gap, MAX_GAP_CHARS - 1)}…` : gap);
  }
  return [...gaps.values()];
}

function stripTrailingGapChars(text: string): string {
  return text.replace(/(?<![\s.,;:!。，；：！…])[\s.,;:!。，；：！…]+$/, '');
}

/** For a report that is shown to somebody else. */
export function stripBudgetGapLines(finalText: string): string {
  if (!GAP_HINT.test(finalText)) return finalText;
  return markProse(finalText)
    .filter(({ line, isProse }) => !isProse || !BUDGET_GAP_LINE.test(line))
    .map(({ line }) => line)
    .join('\n');
}

/** What stands in a block of code or a quotation is somebody else's. */
export function markProse(text: string): Array<{ line: string; isProse: boolean }> {
  let isFenced = false;
  return text.split(/\r?\n/).map(line => {
    const isFence = /^[ \t]*(?:```|~~~)/.test(line);
    const isProse = !isFence && !isFenced && !/^[ \t]*>/.test(line);
    if (isFence) isFenced = !isFenced;
    return { line, isProse };
  });
}
