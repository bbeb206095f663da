import { getAttributeLengthLimit } from './attributeLengthLimit.ts';
import { type ContextUsageSnapshot, isValidContextUsage } from './modelCallSpan.ts';

/** Longer than any honest snapshot. */
const MAX_CONTEXT_USAGE_ATTRIBUTE_LENGTH = 4_096;

/** No number has a longer text. */
const MAX_SERIALIZED_NON_NEGATIVE_NUMBER = 2.2250738585072014e-308;

/** Nothing for what is no snapshot, and for one that might not fit any more once it is complete. */
export function serializeContextUsageForSpanStart(snapshot: unknown): string | undefined {
  if (!isValidContextUsage(snapshot)) return undefined;
  const longest = {
    ...snapshot,
    breakdown: { ...snapshot.breakdown, messages_tokens: Number.MAX_SAFE_INTEGER },
    available_before_compaction_tokens: MAX_SERIALIZED_NON_NEGATIVE_NUMBER,
  };
  return serialize(longest) && serialize(snapshot);
}

/** The provider has counted the whole input: what the estimates leave of it are messages. */
export function serializeFinishedContextUsage(
  snapshot: ContextUsageSnapshot,
  inputTokens: number,
): string | undefined {
  const { breakdown, window_size_tokens, compaction_reserve_tokens } = snapshot;
  const { messages_tokens, ...others } = breakdown;
  const rest = Object.values(others).reduce((sum, tokens) => sum - tokens, inputTokens);
  const available = window_size_tokens - compaction_reserve_tokens - inputTokens;
  return serialize({
    ...snapshot,
    breakdown: { ...breakdown, messages_tokens: rest > 0 ? rest : messages_tokens },
    available_before_compaction_tokens: Math.max(0, available),
  });
}

/** Nothing for a text that the library would cut in the middle. */
function serialize(snapshot: object): string | undefined {
  const text = JSON.stringify(snapshot);
  const allowed = Math.min(getAttributeLengthLimit(), MAX_CONTEXT_USAGE_ATTRIBUTE_LENGTH);
  return text.length <= allowed ? text : undefined;
}
