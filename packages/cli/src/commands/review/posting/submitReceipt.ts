/** Tells later steps which remarks come from the review itself. */
import { readTextIfPresent } from '@tarn-code/core/utils/files/readTextIfPresent';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { besidePlan } from '../lib/reviewPaths.ts';
import { writeStepFile } from '../lib/stepFiles.ts';
import type { ReviewEvent } from './verdict.ts';

/**
 * Keeps a JSON receipt beside the plan, with the ids of posted remarks and facts about the review.
 * `recordReceipt` reads what is there through `readReceipt`, merges the new into it and writes the
 * whole back, so it can be called repeatedly.
 */
export interface SubmitReceipt {
  commentIds: number[];
  runId?: string;
  url?: string;
}

export function readReceipt(planPath: string): SubmitReceipt & Record<string, unknown> {
  // A missing file is read as empty text, and content that isn't a record counts as an empty
  // receipt.
  const receipt = parseJson(readTextIfPresent(receiptPath(planPath)) ?? '');
  const kept = isRecord(receipt) ? receipt : {};
  const { commentIds } = kept;
  const ids = Array.isArray(commentIds) ? commentIds.filter(id => typeof id === 'number') : [];
  return { ...kept, commentIds: ids };
}

/** Grows with each remark. The review stands whether or not this can be written. */
export function recordReceipt(
  planPath: string,
  newIds: readonly number[],
  event: ReviewEvent,
  facts: Omit<SubmitReceipt, 'commentIds'> = {},
): void {
  try {
    const { commentIds, ...kept } = readReceipt(planPath);
    // Later spreads win: new facts replace old ones, and fields not mentioned survive. Ids 1, 2
    // and new ones 2, 3 give 1, 2, 3.
    const receipt = {
      ...kept,
      ...facts,
      commentIds: [...new Set([...commentIds, ...newIds])],
      event,
      postedAt: new Date().toISOString(),
    };
    writeStepFile(receiptPath(planPath), `${JSON.stringify(receipt, null, 2)}\n`);
  } catch {
    // See above.
  }
}

function receiptPath(planPath: string): string {
  return besidePlan(planPath, 'submit-receipt.json');
}
