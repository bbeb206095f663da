import { findCalledTool } from '../../tools/base/meantTools.ts';
import { getFunctionCalls } from '../content/content.ts';
import type { Part } from '../content/contentTypes.ts';
import {
  getToolCallPreparations,
  setToolCallPreparations,
} from '../content/toolCallPreparations.ts';
import type { GenerateContentResponse } from '../contentGenerator/contentGenerator.ts';
import { syncFunctionCallsField } from './responseValidation.ts';
import { normalizeModelToolCallIds } from './toolCallIds.ts';

export function hasFunctionCalls(response: GenerateContentResponse): boolean {
  return getParts(response).some(part => part.functionCall);
}

export function getParts(response: GenerateContentResponse): Part[] {
  return response.candidates?.[0]?.content?.parts ?? [];
}

/** A copy with other parts, which keeps what others have noted about the response. */
export function withParts(
  response: GenerateContentResponse,
  parts: Part[],
): GenerateContentResponse {
  const [candidate, ...others] = response.candidates ?? [];
  const copy: GenerateContentResponse = {
    ...response,
    candidates: [{ ...candidate, content: { role: 'model', parts } }, ...others],
  };
  setToolCallPreparations(copy, getToolCallPreparations(response));
  syncFunctionCallsField(copy, parts);
  return copy;
}

/** A model that calls "Read" or "bash" gets the tool that it means. A signed call has to go back as it came. */
export function callOfferedTools(
  response: GenerateContentResponse,
  offered: ReadonlySet<string>,
): GenerateContentResponse {
  const parts = getParts(response).map(part => {
    const { functionCall, thoughtSignature } = part;
    if (!functionCall?.name || thoughtSignature) return part;
    const name = findCalledTool(functionCall.name, offered) ?? functionCall.name;
    return name === functionCall.name ? part : { ...part, functionCall: { ...functionCall, name } };
  });
  const isUnchanged = parts.every((part, at) => part === getParts(response)[at]);
  return isUnchanged ? response : withParts(response, parts);
}

/** Drops calls that the provider repeats, and gives every other one an id of its own. */
export class ToolCallIdNormalizer {
  private readonly usedIds: Set<string>;
  private readonly rawIds = new Set<string>();

  constructor(usedIds: Set<string>) {
    this.usedIds = usedIds;
  }

  normalize(response: GenerateContentResponse): GenerateContentResponse {
    if (!hasFunctionCalls(response)) return response;
    const parts = joinSplitCall(response);
    return withParts(response, normalizeModelToolCallIds(parts, this.usedIds, this.rawIds));
  }
}

/** One call may come as two, the name in the first and the arguments in the second. */
function joinSplitCall(response: GenerateContentResponse): Part[] {
  const parts = getParts(response);
  const places = parts.filter(part => part.functionCall);
  const [whole, ...others] = getFunctionCalls(response) ?? [];
  if (places.length !== 2 || !whole || others.length > 0) return parts;
  const [first, second] = places;
  const functionCall = { id: first?.functionCall?.id ?? second?.functionCall?.id, ...whole };
  return parts.flatMap(part => {
    if (part === second) return [];
    return part === first ? { ...part, functionCall } : part;
  });
}
