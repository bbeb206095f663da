/** Which answers are of no use although the provider reported no error. */
import { InvalidStreamError } from '../content/content.ts';
import type { Part } from '../content/contentTypes.ts';
import { isMediaPart } from '../content/parts.ts';
import type { FinishReason } from '../contentGenerator/contentGenerator.ts';
import { joinAnswerText } from './answerParts.ts';
import { hasLeakedToolCallTags } from './responseValidation.ts';
import { readWrittenCalls } from './writtenCalls.ts';

export interface AnswerJudgement {
  parts: readonly Part[];
  finishReason: FinishReason | undefined;
  /** The rest of a cut answer may turn out to be nothing. */
  isContinuation: boolean;
  /** Some servers never say why an answer ended. */
  mayLackFinishReason: boolean;
  offeredTools: ReadonlySet<string>;
}

export function findStreamFault(answer: AnswerJudgement): InvalidStreamError | undefined {
  const { parts, finishReason } = answer;
  const text = joinAnswerText(parts);
  const hasCalls = parts.some(part => part.functionCall);
  const hasAnswer = holdsAnswer(parts);
  if (!hasAnswer && !answer.isContinuation && !parts.some(part => part.thought)) {
    const reason = finishReason ? ` (finish reason ${finishReason})` : '';
    return new InvalidStreamError(`The model sent an empty answer${reason}.`, 'empty_response');
  }
  if (!finishReason && !(answer.mayLackFinishReason && (hasAnswer || answer.isContinuation))) {
    return new InvalidStreamError(
      'The answer of the model ended without a finish reason.',
      'no_finish_reason',
    );
  }
  if (
    !hasCalls &&
    hasLeakedToolCallTags(withoutCode(text)) &&
    !readWrittenCalls(text, answer.offeredTools).recovered
  ) {
    return new InvalidStreamError(
      'The model wrote a tool call into its answer instead of making it.',
      'leaked_tool_call',
    );
  }
  return undefined;
}

/** As opposed to thoughts alone, of which a reader sees nothing in the end. */
export function holdsAnswer(parts: readonly Part[]): boolean {
  return (
    joinAnswerText(parts).trim() !== '' ||
    parts.some(part => part.functionCall || isMediaPart(part))
  );
}

/** An answer may explain what tool calls look like; it does so in code. */
function withoutCode(text: string): string {
  return text.replace(/(`{3,}|~{3,})[\s\S]*?(?:\1|$)|`[^`\n]*`/g, '');
}
