/** Finds the engine's own entries at the beginning of a history: start-up context and summary. */
import type { Content } from './contentTypes.ts';
import { isSystemReminderContent } from './systemReminderTags.ts';

/** How many entries at the beginning are the engine's own; real prompts come after them. */
export function getStartupContextLength(
  history: readonly Content[],
  { includeCompressed = false } = {},
): number {
  const [first, second] = history;
  if (first?.role !== 'user') return 0;
  if (isSystemReminderContent(first)) {
    return 1 + (includeCompressed ? detectCompressedPrefixLength(history, 1) : 0);
  }
  if (isAcknowledgement(second, STARTUP_ACKNOWLEDGEMENT)) return 2;
  return includeCompressed ? detectCompressedPrefixLength(history, 0) : 0;
}

/** The summary of a compressed conversation and what was put back beside it. */
export function detectCompressedPrefixLength(history: readonly Content[], offset: number): number {
  const [summary, answer, attachment, call] = history.slice(offset, offset + 4);
  if (summary?.role !== 'user') return 0;
  if (!summary.parts?.[0]?.text?.includes(COMPRESSED_PROMPT_MARK)) return 0;
  if (!isAcknowledgement(answer, COMPRESSED_ACKNOWLEDGEMENT)) return 0;
  if (!isPostCompactAttachmentEntry(attachment)) return 2;
  return call?.role === 'model' && call.parts?.some(part => part.functionCall) ? 4 : 3;
}

/** An entry that restores what compaction would have lost. */
export function isPostCompactAttachmentEntry(entry: Content | undefined): boolean {
  if (entry?.role !== 'user') return false;
  return (entry.parts ?? []).some(({ text }) =>
    ATTACHMENT_PREFIXES.some(prefix => text?.startsWith(prefix)),
  );
}

/** Written by compression, read here. */
export const COMPRESSED_PROMPT_MARK = 'Resume the prior task';
export const COMPRESSED_ACKNOWLEDGEMENT = 'Got it. Thanks for the additional context!';
export const ATTACHMENT_PREFIXES = [
  '<plan-mode-active>',
  '<background-tasks>',
  'The following files were recently accessed before context was compacted.',
  'Recently accessed file (full current content embedded):',
  'Recent visual snapshots preserved from before context was compacted',
] as const;

/** Older transcripts have an answer of the model here. */
const STARTUP_ACKNOWLEDGEMENT = 'Got it. Thanks for the context!';

function isAcknowledgement(entry: Content | undefined, text: string): boolean {
  return entry?.role === 'model' && entry.parts?.[0]?.text === text;
}
