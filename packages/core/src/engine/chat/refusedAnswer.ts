/** A provider may refuse to answer, or stop in mid-sentence, because of what is said. */
import {
  FinishReason,
  type GenerateContentResponse,
} from '../contentGenerator/contentGenerator.ts';

export class RefusedAnswerError extends Error {
  override readonly name = 'RefusedAnswerError';

  constructor(reason: string) {
    super(
      `The provider refused to answer this (${reason}). Say it in other words, or begin a new session if it was about something earlier.`,
    );
  }
}

/** The reason for a refusal; nothing for a response that holds none. */
export function findRefusal({
  promptFeedback,
  candidates,
}: GenerateContentResponse): string | undefined {
  const finishReason = candidates?.[0]?.finishReason;
  const isRefused = finishReason && REFUSALS.has(finishReason);
  return promptFeedback?.blockReason || (isRefused ? finishReason : undefined);
}

const REFUSALS: ReadonlySet<string> = new Set([
  FinishReason.SAFETY,
  FinishReason.RECITATION,
  FinishReason.BLOCKLIST,
  FinishReason.PROHIBITED_CONTENT,
  FinishReason.SPII,
  FinishReason.IMAGE_SAFETY,
]);
