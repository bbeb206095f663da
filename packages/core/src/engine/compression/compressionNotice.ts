/*
 * Builds the message that tells the user why the conversation was condensed and how its size
 * changed. A warning goes on a line of its own below.
 */
import type { CompressedNotice } from '../client/turnEvents.ts';

/** What the user is told when a summary has taken the place of a part of the conversation. */
export function describeCompression(notice: CompressedNotice, model: string): string {
  const reasons = {
    image_overflow: `accumulated enough tool screenshots to trigger compaction for ${model}`,
    payload_overflow: `exceeded the endpoint request-body limit for ${model}`,
    token_limit: `approached the input token limit for ${model}`,
  };
  const before = formatCount(notice.originalTokenCount, notice.originalTokenCountIsEstimated);
  const after = formatCount(notice.newTokenCount, notice.newTokenCountIsEstimated);
  // Without a reason the text falls back to the token limit.
  const text = `IMPORTANT: This conversation ${reasons[notice.triggerReason ?? 'token_limit']}. A compressed context will be sent for future messages (compressed from: ${before} to ${after} tokens).`;
  return notice.warning ? `${text}\n⚠️ ${notice.warning}` : text;
}

function formatCount(count: number | undefined, isEstimated = false): string {
  if (count === undefined) return 'unknown';
  // An estimated 1200 is shown as ~1200, a counted one as 1200.
  return isEstimated ? `~${count}` : String(count);
}
