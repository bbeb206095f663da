/** Compares what a reviewer was given with what it has really read. */
import { resolve } from 'node:path';
import type { AgentRecord } from '../agents/agentRecord.ts';
import { labelOf } from '../agents/agentRoles.ts';
import { findFindingsPointer } from '../agents/launchPrompts.ts';
import { declaresUnreadable } from '../agents/territories.ts';
import type { PlanReport } from '../diff/planTypes.ts';
import { briefPath } from '../lib/promptRecords.ts';
import type { LineRange } from '../lib/reviewRecords.ts';

/** The lines of the diff to which a prompt leads. */
export function pointedAt(prompt: string, plan: Pick<PlanReport, 'chunks'>): LineRange[] {
  // Each offset and limit pair in the prompt counts, in any letter case and with `=` or `:`. Pairs
  // that `toRange` refuses drop out, so a prompt with nothing but `limit: 0` goes on to the search
  // for a chunk.
  const ranges = Array.from(
    prompt.matchAll(/offset\s*[=:]\s*(\d+)\s*,\s*limit\s*[=:]\s*(\d+)/gi),
    toRange,
  ).filter(isRange);
  if (ranges.length > 0) return ranges;
  // Only the first chunk that is mentioned counts. If the plan doesn't know it, the result is
  // empty, and `whyNotCounted` then asks for no reading of the diff.
  const id = /\bchunk (\d+)\b/i.exec(prompt)?.[1];
  const chunk = plan.chunks.find(it => String(it.id) === id);
  return chunk ? [[chunk.startLine, chunk.endLine]] : [];
}

/**
 * The offset is the number of lines to skip, while ranges start at 1 and include both ends: offset
 * 40 with limit 10 gives [41, 50].
 */
function toRange([, offset, limit]: RegExpMatchArray): LineRange | undefined {
  return Number(limit) > 0 ? [Number(offset) + 1, Number(offset) + Number(limit)] : undefined;
}

function isRange(range: LineRange | undefined): range is LineRange {
  return range !== undefined;
}

export function merge(ranges: readonly LineRange[]): LineRange[] {
  const merged: LineRange[] = [];
  // Sorting by start means that a range can only touch the last one merged. The copy, and the new
  // pair made on each push, keep the caller's ranges unchanged.
  for (const [start, end] of [...ranges].sort((a, b) => a[0] - b[0] || a[1] - b[1])) {
    const last = merged.at(-1);
    // The `+ 1` joins neighbours such as [1, 10] and [11, 20]. `Math.max` keeps the longer end
    // when one range lies within another.
    if (last && start <= last[1] + 1) last[1] = Math.max(last[1], end);
    else merged.push([start, end]);
  }
  return merged;
}

/** What of the wanted lines is in none of the others. */
export function subtract(wanted: readonly LineRange[], read: readonly LineRange[]): LineRange[] {
  const known = merge(read);
  return merge(wanted).flatMap(([start, end]) => {
    const left: LineRange[] = [];
    // This is the first wanted line not yet accounted for. With [1, 100] wanted and [1, 30], [40,
    // 50], [90, 120] read, it moves from 1 to 31, 51 and 121, which leaves [31, 39] and [51, 89].
    let next = start;
    for (const [from, to] of known) {
      if (to < next || from > end) continue;
      if (from > next) left.push([next, from - 1]);
      next = Math.max(next, to + 1);
    }
    if (next <= end) left.push([next, end]);
    return left;
  });
}

export function describeRanges(ranges: readonly LineRange[]): string {
  const shown = ranges.slice(0, 5).map(([start, end]) => `${start}-${end}`);
  return ranges.length > shown.length ? `${shown.join(', ')} and more` : shown.join(', ');
}

/** How a reviewer is called in reports. */
export function label({ launchPrompt, agentId }: Pick<AgentRecord, 'launchPrompt' | 'agentId'>) {
  const [line = ''] = launchPrompt.split('\n', 1);
  return labelOf(launchPrompt, line.replace(/\s+/g, ' ').trim() || agentId);
}

/** Why the return of a reviewer does not count. Nothing when it does. */
export function whyNotCounted(
  record: AgentRecord,
  planPath: string,
  key: string,
  builtPrompt: string,
  plan: PlanReport,
): string | undefined {
  // The first reason that applies is the one reported, so a reviewer that never returned is not
  // also blamed for unread files.
  if (!record.returned) return 'it ended without a report';
  if (declaresUnreadable(record.finalText)) return 'it could not read its part';
  if (!record.openedFiles.has(briefPath(planPath, key))) return 'it did not read its brief';
  const pointer = findFindingsPointer(builtPrompt);
  const needsDiff = pointedAt(builtPrompt, plan).length > 0;
  if (needsDiff && record.diffToolCalls === 0) return 'it did not read the diff';
  if (pointer && !record.openedFiles.has(resolve(pointer))) return 'it did not read the findings';
  return undefined;
}
