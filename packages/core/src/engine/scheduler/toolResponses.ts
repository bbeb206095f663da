/** How the result of a tool becomes the parts that go back to the model. */

import {
  type ToolCallRequestInfo,
  type ToolCallResponseInfo,
  ToolErrorType,
  type ToolExecutionStatus,
  type ToolResult,
} from '../../tools/base/toolTypes.ts';
import type { Part, PartUnion } from '../content/contentTypes.ts';
import { clampInlineMediaPart } from '../content/inlineMedia.ts';
import { getFunctionResponseParts, TOOL_SUCCEEDED_OUTPUT } from '../content/parts.ts';

/** A function response that answers the call leads, with the media of the tool nested in it. */
export function convertToFunctionResponse(
  toolName: string,
  callId: string,
  content: PartUnion,
): Part[] {
  // Every item goes to one of these collections by its first matching kind. Texts are joined at
  // the end, media are nested in the answer, and parts of no known kind follow behind it.
  const texts: string[] = [];
  const media: Part[] = [];
  const others: Part[] = [];
  const fields: Record<string, unknown> = {};
  for (const item of Array.isArray(content) ? content : [content]) {
    if (typeof item === 'string') texts.push(item);
    else if (item.functionResponse) {
      // `output` is split off because a text has to be joined with the other texts, while a
      // structured value stays a field. When several function responses come in, a later one
      // overwrites equal fields of an earlier one.
      const { output, ...rest } = item.functionResponse.response ?? {};
      if (typeof output === 'string') texts.push(output);
      else if (output !== undefined) fields['output'] = output;
      Object.assign(fields, rest);
      // Media that the tool had already nested move up into the list of the new response, through
      // the same clamping as loose media.
      media.push(...(getFunctionResponseParts(item) ?? []).map(part => clampInlineMediaPart(part)));
    } else if (item.inlineData || item.fileData) media.push(clampInlineMediaPart(item));
    else if (item.text !== undefined) texts.push(item.text);
    else others.push(item);
  }
  // Empty texts go first, or they would leave blank lines: `a`, an empty string and `b` give
  // `a\nb`.
  const text = texts.filter(Boolean).join('\n');
  const response = { ...fields };
  // The stock sentence stands in only if there is neither text nor any field. A lone image gets
  // it, while `{ content: 'c' }` stays without an `output`.
  if (text) response['output'] = text;
  else if (Object.keys(fields).length === 0) response['output'] = TOOL_SUCCEEDED_OUTPUT;
  const parts = media.length > 0 ? { parts: media } : {};
  return [{ functionResponse: { id: callId, name: toolName, response, ...parts } }, ...others];
}

/** The same for a call that failed: what the tool said stands under `error`. */
export function convertToFunctionErrorResponse(
  toolName: string,
  callId: string,
  content: PartUnion,
  fallback: string,
): Part[] {
  // The success form is built first and then rewritten, so failed calls get the same joining,
  // clamping and nesting. Only the part that leads has a function response; the parts behind it
  // pass unchanged.
  return convertToFunctionResponse(toolName, callId, content).map(part => {
    if (!part.functionResponse) return part;
    const { output, error, ...rest } = part.functionResponse.response;
    // The tool's own `error` comes before its `output`. The stock success sentence counts as no
    // text, or a tool that failed silently would report success as its error instead of the
    // fallback.
    const text = [error, output === TOOL_SUCCEEDED_OUTPUT ? undefined : output].find(isFilled);
    const response = { ...rest, error: text ?? fallback };
    return { ...part, functionResponse: { ...part.functionResponse, response } };
  });
}

/** Answers a call with an error, which the user sees as well. */
export function createErrorResponse(
  request: Pick<ToolCallRequestInfo, 'callId' | 'name'>,
  message: string,
  errorType: ToolErrorType | undefined,
  executionStatus: ToolExecutionStatus | undefined,
): ToolCallResponseInfo {
  const { callId, name } = request;
  return {
    callId,
    responseParts: [{ functionResponse: { id: callId, name, response: { error: message } } }],
    resultDisplay: message,
    error: new Error(message),
    errorType,
    executionStatus,
    contentLength: message.length,
  };
}

/** Answers a call that is not going to run. */
export function createNotStartedToolErrorResponse(
  request: Pick<ToolCallRequestInfo, 'callId' | 'name'>,
  message: string,
  errorType: ToolErrorType = ToolErrorType.EXECUTION_FAILED,
): ToolCallResponseInfo {
  return createErrorResponse(request, message, errorType, 'not_started');
}

export function createToolTimeoutResult(timeoutMs: number): ToolResult {
  // There is no unit above seconds: 1,400 reads as `1s` and 90,000 as `90s`. Below one second the
  // number is printed as given.
  const duration = timeoutMs >= 1_000 ? `${Math.round(timeoutMs / 1_000)}s` : `${timeoutMs}ms`;
  const message = `Tool execution timed out after ${duration}. The tool may be stuck or operating on too large a scope.`;
  return {
    llmContent: message,
    returnDisplay: message,
    error: { message, type: ToolErrorType.EXECUTION_TIMEOUT },
  };
}

/** Media have no text: an image's data never counts as one. */
export function extractTextFromPartListUnion(content: PartUnion): string {
  if (typeof content === 'string') return content;
  if (Array.isArray(content)) {
    // An item without text still takes up a line, so the position of the others stays visible.
    // Function responses inside a list are not opened here.
    return content.map(item => (typeof item === 'string' ? item : (item.text ?? ''))).join('\n');
  }
  if (typeof content.text === 'string') return content.text;
  const { output, error, content: inner } = content.functionResponse?.response ?? {};
  // The first string wins, in the order `output`, `error`, `content`. An empty `output` is a
  // string too and ends the search.
  const text = [output, error, inner].find(value => typeof value === 'string');
  return typeof text === 'string' ? text : '';
}

/** Whether turning the content into function responses loses something beside its text and media. */
export function producerInputDropsStructuredContent(content: PartUnion | undefined): boolean {
  if (content === undefined || typeof content === 'string') return false;
  if (!Array.isArray(content)) return singlePartLosesStructure(content);
  const [only] = content;
  // A list of one is judged like the bare part, so a single function response keeps its pass.
  // Among several items it counts as a loss, because it would be merged with its neighbours.
  if (content.length === 1 && only !== undefined) {
    return typeof only !== 'string' && singlePartLosesStructure(only);
  }
  // Each part may have one kind of field and no other. `{ text: 'a', thought: true }` therefore
  // counts as a loss, since only its text would survive the conversion.
  return content.some(
    item =>
      typeof item !== 'string' &&
      !hasOnly(item, ['text']) &&
      !hasOnly(item, ['inlineData']) &&
      !hasOnly(item, ['fileData']),
  );
}

function singlePartLosesStructure(part: Part): boolean {
  // Of the fields in a response, only a filled `content` counts as structure here; `{ output: 'a'
  // }` passes.
  if (part.functionResponse) return Boolean(part.functionResponse.response?.['content']);
  if (part.inlineData || part.fileData) return !hasOnly(part, ['inlineData', 'fileData']);
  return !hasOnly(part, ['text']);
}

/**
 * Fields set to null or undefined count as absent. A part with no field left is refused, since
 * `every` alone would accept an empty list.
 */
function hasOnly(part: Part, allowed: ReadonlyArray<keyof Part>): boolean {
  const names = Object.entries(part).filter(([, value]) => value !== undefined && value !== null);
  return names.length > 0 && names.every(([name]) => allowed.some(known => known === name));
}

/**
 * A text of nothing but white space counts as unsaid, so the search for an error text goes on to
 * the next candidate or the fallback.
 */
function isFilled(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}
