import type { Part } from '../content/contentTypes.ts';
import type { GenerateContentConfig } from '../contentGenerator/contentGenerator.ts';
import { joinAnswerText } from './answerParts.ts';
import { isValidNonThoughtTextPart } from './responseValidation.ts';
import { recoverWrittenCalls } from './writtenCallForms.ts';
import { tryRecoverXmlToolCalls, type XmlRecovery } from './xmlToolCalls.ts';

/** Takes calls out of an answer that has them in its text only. Nothing for any other answer. */
export function takeOutWrittenCalls(
  parts: readonly Part[],
  offered: ReadonlySet<string>,
): { calls: Part[]; rest: Part[] } | undefined {
  if (parts.some(part => part.functionCall)) return undefined;
  // Signed text has to go back as it came, so nothing is taken out of it.
  const text = joinAnswerText(parts.filter(isValidNonThoughtTextPart));
  const { recovered, functionCallParts, remainingText } = readWrittenCalls(text, offered);
  if (!recovered) return undefined;
  return { calls: functionCallParts, rest: replaceText(parts, remainingText) };
}

/** In any of the forms that models use. */
export function readWrittenCalls(text: string, offered: ReadonlySet<string>): XmlRecovery {
  const xml = tryRecoverXmlToolCalls(text);
  return xml.recovered ? xml : recoverWrittenCalls(text, offered);
}

/** The names of the tools that a request holds. */
export function listOfferedTools({ tools = [] }: GenerateContentConfig): ReadonlySet<string> {
  const declarations = tools.flatMap(({ functionDeclarations = [] }) => functionDeclarations);
  return new Set(declarations.flatMap(({ name }) => name ?? []));
}

/** The text goes where the first one stood. */
function replaceText(parts: readonly Part[], text: string): Part[] {
  const first = parts.findIndex(isValidNonThoughtTextPart);
  return parts.flatMap((part, index) => {
    if (!isValidNonThoughtTextPart(part)) return [part];
    return index === first && text ? [{ text }] : [];
  });
}
