/*
 * Finds out from transcript records how many tokens a conversation held at its end, either from
 * the usage of an assistant record or from the size noted at a compression. The accumulator goes
 * forward one record at a time, the function for a whole list searches from the end. Both rest on
 * the same reader, so they agree on the same records.
 */
import { getOutputTokenCount } from '../../engine/content/routeTokenCounts.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import type { ResumedRecord } from './apiHistory.ts';

/** How large the conversation was when it was left. */
export interface ResumeTokenCounts {
  promptTokenCount: number;
  outputTokenCount: number;
  isEstimated: boolean;
}

/** Takes the records of the active chain in their order; the last one that tells a size counts. */
export class ResumeTokenCountsAccumulator {
  private counts: ResumeTokenCounts | undefined;

  add(record: ResumedRecord): void {
    // A record that tells no size leaves the earlier one in place.
    this.counts = readTokenCounts(record) ?? this.counts;
  }

  finish(): ResumeTokenCounts | undefined {
    return this.counts;
  }
}

/** The same for a whole conversation at once. */
export function getResumeTokenCounts(
  records: readonly ResumedRecord[],
): ResumeTokenCounts | undefined {
  const last = records.findLast(isResumeTokenCountsCandidate);
  return last && readTokenCounts(last);
}

export function isResumeTokenCountsCandidate(record: ResumedRecord): boolean {
  return readTokenCounts(record) !== undefined;
}

function readTokenCounts(record: ResumedRecord): ResumeTokenCounts | undefined {
  const { type, subtype, usageMetadata: usage, systemPayload } = record;
  if (type === 'assistant' && usage) {
    // Without a prompt count the total takes its place and the output becomes 0: a total of 900
    // gives 900 and 0. A count of 0 tells no size.
    const promptTokenCount = usage.promptTokenCount ?? usage.totalTokenCount;
    if (!promptTokenCount) return undefined;
    const outputTokenCount = usage.promptTokenCount ? getOutputTokenCount(usage) : 0;
    return { promptTokenCount, outputTokenCount, isEstimated: false };
  }
  return type === 'system' && subtype === 'chat_compression'
    ? readCompressedSize(systemPayload)
    : undefined;
}

function readCompressedSize(payload: unknown): ResumeTokenCounts | undefined {
  const info = isRecord(payload) ? payload['info'] : undefined;
  if (!isRecord(info) || typeof info['newTokenCount'] !== 'number') return undefined;
  // The size counts as an estimate unless the payload says false outright.
  return {
    promptTokenCount: info['newTokenCount'],
    outputTokenCount: 0,
    isEstimated: info['newTokenCountIsEstimated'] !== false,
  };
}
