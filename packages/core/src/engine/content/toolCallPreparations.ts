import type { GenerateContentResponse } from '../contentGenerator/contentGenerator.ts';

/** A call that has begun, while its arguments are still on the way. */
export interface ToolCallPreparation {
  callId: string;
  name: string;
}

/**
 * Kept beside the response that brings the news, so that it is neither sent nor recorded, and gone
 * together with it.
 */
const preparations = new WeakMap<GenerateContentResponse, readonly ToolCallPreparation[]>();

export function setToolCallPreparations(
  response: GenerateContentResponse,
  list: readonly ToolCallPreparation[],
): void {
  preparations.set(response, list);
}

export function getToolCallPreparations(
  response: GenerateContentResponse,
): readonly ToolCallPreparation[] {
  return preparations.get(response) ?? [];
}
