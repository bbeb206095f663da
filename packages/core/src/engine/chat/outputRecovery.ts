/**
 * An answer that was cut at the output limit is continued by asking for the rest. Models tend to
 * repeat their last lines first, so the two texts are joined where they overlap.
 */
import { cutText, cutTextStart } from '../../utils/text/formatters.ts';
import type { Part } from '../content/contentTypes.ts';

export const OUTPUT_RECOVERY_MESSAGE =
  'Your previous response was cut off because it reached the output token limit. Continue it exactly where it stopped, without an introduction, an apology or a recap.';

/** Asks for the rest, with the exact end of what is there already. */
export function buildRecoveryMessageFromText(lead: string, previousText: string): string {
  if (previousText.trim() === '') return lead;
  const tail = sanitizeRecoverySuffixTail(cutTextStart(previousText, OUTPUT_RECOVERY_TAIL_CHARS));
  return `${lead}\n\n${SUFFIX_INSTRUCTION}\n\n${SUFFIX_OPENING}\n${tail}\n${SUFFIX_CLOSING}`;
}

const OUTPUT_RECOVERY_TAIL_CHARS = 1_200;

const SUFFIX_INSTRUCTION =
  'The block below holds the exact end of your previous response. Do not repeat any line, table row, code line or prose that already stands there; output only the text that comes after it:';

const SUFFIX_OPENING = '<previous_response_suffix>';
const SUFFIX_CLOSING = '</previous_response_suffix>';

/** A quoted answer must neither close nor reopen the block it stands in. */
export function sanitizeRecoverySuffixTail(tail: string): string {
  return tail.replace(/<(?=\/?previous_response_suffix>)/g, '<\u200b');
}

/** What of the continuation has to be appended to the earlier text. */
export function getRecoveryContinuationSuffix(previous: string, continuation: string): string {
  if (previous === '' || continuation === '') return continuation;
  if (previous.endsWith(continuation) && isSignificantRecoveryOverlap(continuation)) return '';

  const longest = Math.min(previous.length, continuation.length, RECOVERY_OVERLAP_MAX_SCAN_CHARS);
  for (let length = longest; length > 0; length--) {
    const overlap = continuation.slice(0, length);
    if (previous.endsWith(overlap) && isSignificantRecoveryOverlap(overlap)) {
      return continuation.slice(length);
    }
  }

  const replayed = findContainedRecoveryPrefixReplayLength(previous, continuation);
  const rest = continuation.slice(replayed);
  const isLineLost =
    continuation[replayed - 1] === '\n' && rest !== '' && !/\n$/.test(previous) && rest[0] !== '\n';
  return isLineLost ? `\n${rest}` : rest;
}

const RECOVERY_OVERLAP_MAX_SCAN_CHARS = 2_000;

/** A word or a bracket that both texts share by chance is no repetition. */
export function isSignificantRecoveryOverlap(overlap: string): boolean {
  const bytes = Buffer.byteLength(overlap);
  if (/[#|`\n]/.test(overlap) && bytes >= RECOVERY_STRUCTURAL_OVERLAP_MIN_BYTES) return true;
  return (
    bytes >= RECOVERY_OVERLAP_MIN_BYTES && Array.from(overlap).length >= RECOVERY_OVERLAP_MIN_CHARS
  );
}

const RECOVERY_STRUCTURAL_OVERLAP_MIN_BYTES = 12;
const RECOVERY_OVERLAP_MIN_BYTES = 24;
const RECOVERY_OVERLAP_MIN_CHARS = 8;

/**
 * Some models begin a table or list anew that was cut in the middle. Gives the length of what they
 * repeat of it, 0 when they repeat nothing.
 */
export function findContainedRecoveryPrefixReplayLength(
  previous: string,
  continuation: string,
): number {
  if (!MARKDOWN_ANCHOR.test(continuation)) return 0;
  const tail = previous.slice(-RECOVERY_CONTAINED_TAIL_LOOKBACK_CHARS);
  const block = continuation.trimStart();
  const longest = Math.min(tail.length, block.length, RECOVERY_OVERLAP_MAX_SCAN_CHARS);
  for (let length = longest; length > 0; length--) {
    // Two different emoji may begin with the same half.
    if (cutText(block, length).length !== length) continue;
    const prefix = block.slice(0, length);
    if (Buffer.byteLength(prefix) < RECOVERY_CONTAINED_PREFIX_MIN_BYTES) return 0;
    if (previousTailContainsAtLineBoundary(tail, prefix)) {
      return continuation.length - block.length + length;
    }
  }
  return 0;
}

const RECOVERY_CONTAINED_TAIL_LOOKBACK_CHARS = 6_000;
const RECOVERY_CONTAINED_PREFIX_MIN_BYTES = 40;

/** Headings, tables, fences, quotes and lists. */
const MARKDOWN_ANCHOR = /^\s*(?:#{1,6}\s|\||```|~~~|>|[-*+]\s|\d+[.)]\s)/;

export function previousTailContainsAtLineBoundary(tail: string, prefix: string): boolean {
  let position = tail.indexOf(prefix);
  while (position > 0 && tail[position - 1] !== '\n') position = tail.indexOf(prefix, position + 1);
  return position >= 0;
}

/** Makes one model turn of a cut answer and its continuation. */
export function appendRecoveryContinuationParts(
  previousParts: readonly Part[] = [],
  continuationParts: readonly Part[] = [],
): Part[] {
  const lastText = previousParts.findLastIndex(isPlainText);
  const firstText = continuationParts.findIndex(isPlainText);
  const previous = previousParts[lastText];
  const continuation = continuationParts[firstText];
  if (!previous || !continuation) return [...previousParts, ...continuationParts];

  const suffix = getRecoveryContinuationSuffix(previous.text ?? '', continuation.text ?? '');
  const merged = suffix
    ? { ...previous, ...continuation, text: `${previous.text}${suffix}` }
    : previous;
  return [
    ...previousParts.slice(0, lastText),
    ...continuationParts.slice(0, firstText),
    merged,
    ...previousParts.slice(lastText + 1),
    ...continuationParts.slice(firstText + 1),
  ];
}

function isPlainText(part: Part): boolean {
  return part.text !== undefined && !part.thought;
}
