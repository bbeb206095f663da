import type { Part } from '../content/contentTypes.ts';
import { joinAnswerText } from './answerParts.ts';
import { isValidNonThoughtTextPart } from './responseValidation.ts';
import { tryRecoverXmlToolCalls } from './xmlToolCalls.ts';

/** Takes calls out of an answer that has them in its text only. Nothing for any other answer. */
export function takeOutWrittenCalls(
  parts: readonly Part[],
): { calls: Part[]; rest: Part[] } | undefined {
  if (parts.some(part => part.functionCall)) return undefined;
  // Signed text has to go back as it came, so nothing is taken out of it.
  const text = joinAnswerText(parts.filter(isValidNonThoughtTextPart));
  const { recovered, functionCallParts, remainingText } = tryRecoverXmlToolCalls(text);
  if (!recovered) return undefined;
  return { calls: functionCallParts, rest: replaceText(parts, remainingText) };
}

/** The text goes where the first one stood. */
function replaceText(parts: readonly Part[], text: string): Part[] {
  const first = parts.findIndex(isValidNonThoughtTextPart);
  return parts.flatMap((part, index) => {
    if (!isValidNonThoughtTextPart(part)) return [part];
    return index === first && text ? [{ text }] : [];
  });
}
