/** Reading what a model answered and what a tool returned. */
import type { GenerateContentResponse } from '../contentGenerator/contentGenerator.ts';
import type { FunctionCall, Part } from './contentTypes.ts';
import { getFunctionResponseParts, TOOL_SUCCEEDED_OUTPUT } from './parts.ts';

/** Raised when a model's stream can't be used. */
export class InvalidStreamError extends Error {
  /** Names the kind of fault. */
  readonly type: string;

  constructor(message: string, type: string) {
    super(message);
    this.name = 'InvalidStreamError';
    this.type = type;
  }
}

/** The answer's text without reasoning; empty when there are only other parts. */
export function getResponseText(response: GenerateContentResponse): string | undefined {
  const parts = partsOf(response);
  if (!parts) return undefined;
  return parts.map(part => (part.thought ? '' : (part.text ?? ''))).join('');
}

export function getFunctionCalls(response: GenerateContentResponse): FunctionCall[] | undefined {
  if (Object.hasOwn(response, 'functionCalls')) return response.functionCalls;
  const calls = (partsOf(response) ?? [])
    .map(part => part.functionCall)
    .filter(call => call !== undefined);
  if (calls.length === 0) return undefined;
  return joinSplitCall(calls) ?? calls;
}

/** The text that people see for a tool's result. */
export function getToolResponseDisplayText(parts: readonly Part[] | undefined): string | undefined {
  const segments = (parts ?? []).flatMap(part =>
    part.functionResponse ? responseSegments(part) : textSegment(part),
  );
  return segments.length > 0 ? segments.join('\n') : undefined;
}

function partsOf(response: GenerateContentResponse): Part[] | undefined {
  const parts = response.candidates?.[0]?.content?.parts;
  return parts && parts.length > 0 ? parts : undefined;
}

/** Some providers send one call as two: first the name, then the arguments. */
function joinSplitCall(calls: FunctionCall[]): FunctionCall[] | undefined {
  const [first, second] = calls;
  if (calls.length !== 2 || !first?.name || second?.name) return undefined;
  if (Object.keys(first.args ?? {}).length > 0) return undefined;
  if (!second?.args || Object.keys(second.args).length === 0) return undefined;
  return [{ name: first.name, args: second.args }];
}

function responseSegments(part: Part): string[] {
  const output = part.functionResponse?.response['output'];
  const hasOutput = typeof output === 'string' && output !== '' && output !== TOOL_SUCCEEDED_OUTPUT;
  const nested = (getFunctionResponseParts(part) ?? []).flatMap(nestedSegment);
  return hasOutput ? [output, ...nested] : nested;
}

function nestedSegment(part: Part): string[] {
  if (part.inlineData) return [`<media: ${toLabel(part.inlineData.mimeType) ?? 'inline'}>`];
  if (part.fileData) {
    const { mimeType, fileUri } = part.fileData;
    return [`<media: ${toLabel(mimeType) ?? toLabel(fileUri) ?? 'file'}>`];
  }
  return textSegment(part);
}

function textSegment(part: Part): string[] {
  return part.text ? [part.text] : [];
}

/** MIME types and file names come from tools; what could disturb a screen gives no label. */
function toLabel(text: string | undefined): string | undefined {
  return text && /^[\w.+/:@~ -]{1,200}$/.test(text) ? text : undefined;
}
