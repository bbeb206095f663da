/** What becomes of a finding that another reviewer was to refute. */
import { markProse } from '../agents/agentBudgets.ts';
import type { FindingVerdict } from '../lib/reviewRecords.ts';

/** Stands in the briefs of those who refute. The pattern below reads the lines for which it asks. */
export const VERDICT_FORMAT = `## How to answer

For each finding one line of plain text, exactly in this form, with the reason on the same line:

VERDICT 1a-2: refuted — parseRange() rejects a negative start at range.ts:31, and it is the only caller.

- \`confirmed\`: you have followed the scenario to its end, and nothing prevents it.
- \`refuted\`: you have found what prevents it. Name the place.
- \`unproven\`: you could not decide it. Say what is missing.

Your last answer holds these lines and nothing else of your work.`;

// Matches `VERDICT 1a-2: refuted — because`, also in bold or as an entry of a list.
const VERDICT_LINE =
  /^[\s>*_-]*VERDICT\s+[`*]*([\w.-]+)[`*]*\s*[:：]\s*[`*]*(confirmed|refuted|unproven)\b[`*]*[\s—–:.,;-]*(.*)/i;

export function parseVerdicts(finalText: string): FindingVerdict[] {
  return markProse(finalText).flatMap(({ line, isProse }) => {
    const [, id, word = '', reason = ''] = (isProse && VERDICT_LINE.exec(line)) || [];
    const verdict = VERDICTS.find(it => it === word.toLowerCase());
    return id && verdict ? [{ id, verdict, reason: reason.trim() }] : [];
  });
}

const VERDICTS = ['confirmed', 'refuted', 'unproven'] as const;
