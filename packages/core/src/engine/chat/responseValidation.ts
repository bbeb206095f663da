/** Whether an answer, or a stored turn of the model, can be used. */
import { ToolNames } from '../../tools/base/toolNames.ts';
import { InvalidStreamError } from '../content/content.ts';
import type { Content, Part } from '../content/contentTypes.ts';
import type { GenerateContentResponse } from '../contentGenerator/contentGenerator.ts';
import { joinAnswerText } from './answerParts.ts';

/** The whole answer of a service that is up but cannot reach its model. */
export const UPSTREAM_DEGRADED_PLACEHOLDER = '[tarn: no answer from upstream]';

export function isValidResponse(response: GenerateContentResponse): boolean {
  if (response.usageMetadata) return true;
  const candidates = response.candidates ?? [];
  if (candidates.some(candidate => candidate.finishReason)) return true;
  const content = candidates[0]?.content;
  return content !== undefined && isValidContent(content);
}

/** Answer text and nothing else. */
export function isValidNonThoughtTextPart(part: Part): part is Part & { text: string } {
  return (
    typeof part.text === 'string' &&
    !part.thought &&
    !part.thoughtSignature &&
    !part.functionCall &&
    !part.functionResponse &&
    !part.inlineData &&
    !part.fileData
  );
}

export function isValidContent({ parts }: Content): boolean {
  return parts !== undefined && parts.length > 0 && parts.every(isValidPart);
}

/** An empty text is worth keeping only for what comes with it, such as a signature. */
function isValidPart(part: Part | undefined): boolean {
  if (part?.text) return true;
  const members = Object.entries(part ?? {}).filter(([, value]) => value !== undefined);
  return members.some(([name, value]) => name !== 'thought' && !(name === 'text' && value === ''));
}

export function isDegradedPlaceholderTurn({ parts = [] }: Content): boolean {
  if (parts.length === 0) return false;
  const isTextOnly = parts.every(
    part => !part.functionCall && (part.thought || part.text !== undefined),
  );
  return isTextOnly && joinAnswerText(parts).trim() === UPSTREAM_DEGRADED_PLACEHOLDER;
}

/** Passes a stream on, but fails in place of showing the placeholder. */
export async function* rejectDegradedPlaceholderResponse(
  responses: AsyncIterable<GenerateContentResponse>,
): AsyncGenerator<GenerateContentResponse, void, void> {
  let held: GenerateContentResponse[] = [];
  let gathered = '';
  let isPassing = false;
  for await (const response of responses) {
    if (isPassing) {
      yield response;
      continue;
    }
    const parts = response.candidates?.[0]?.content?.parts ?? [];
    const text = joinAnswerText(parts);
    const hasMore = parts.some(
      part => part.functionCall || (!part.thought && part.text === undefined),
    );
    if (!hasMore && text === '' && held.length === 0) {
      yield response;
      continue;
    }
    held.push(response);
    gathered += text;
    const start = gathered.trim();
    isPassing = hasMore || (start !== '' && !UPSTREAM_DEGRADED_PLACEHOLDER.startsWith(start));
    if (!isPassing) continue;
    yield* held;
    held = [];
  }
  if (!isPassing && gathered.trim() === UPSTREAM_DEGRADED_PLACEHOLDER) {
    throw new InvalidStreamError(
      'The service answered that it cannot reach the model.',
      'degraded_placeholder',
    );
  }
  yield* held;
}

/** Whether markup of a tool call, which the provider should have read, stands behind JSON in a text. */
export function hasLeakedToolCallTags(text: string): boolean {
  let isInString = false;
  for (let index = 0; index < text.length; index++) {
    const character = text[index];
    if (isInString && character === '\\') index++;
    else if (character === '"') isInString = !isInString;
    else if (!isInString && (character === '}' || character === ']')) {
      LEAKED_TOOL_CALL_TAGS.lastIndex = index + 1;
      if (LEAKED_TOOL_CALL_TAGS.test(text)) return true;
    }
  }
  return false;
}

/** The end marks of the usual call formats, tried at one place of the text. */
const LEAKED_TOOL_CALL_TAGS =
  /\s*(?:<\/(?:tool_calls?|function_calls?|function|tools?)>|<\|?[/]?(?:tool|function)[_▁]calls?[_▁](?:end|section[_▁]end)\|?>|<｜tool▁calls?▁end｜>|\[\/TOOL_CALLS?\])/iy;

/** Makes the list of calls agree with parts that were rewritten. */
export function syncFunctionCallsField(
  response: GenerateContentResponse,
  parts: readonly Part[],
): void {
  const calls = parts.map(part => part.functionCall).filter(call => call !== undefined);
  // A client library may have made the list read-only; then it stays as it is.
  Reflect.set(response, 'functionCalls', calls.length > 0 ? calls : undefined);
}

/** Takes the place of a structured result in the transcript. */
export const STRUCTURED_OUTPUT_REDACTED_ARGS: Readonly<Record<string, unknown>> = {
  redacted: 'The structured result is not recorded.',
};

/** The call as the transcript keeps it; nothing for a part without one. */
export function redactStructuredOutputArgsForRecording(part: Part): Part | undefined {
  const { functionCall } = part;
  if (!functionCall) return undefined;
  if (functionCall.name !== ToolNames.STRUCTURED_OUTPUT) return { functionCall };
  return { functionCall: { ...functionCall, args: { ...STRUCTURED_OUTPUT_REDACTED_ARGS } } };
}
