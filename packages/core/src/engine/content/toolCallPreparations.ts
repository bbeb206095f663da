import type { GenerateContentResponse } from '../contentGenerator/contentGenerator.ts';

/**
 * What a stream's reader has prepared for the calls in a response, for whoever schedules them.
 * Kept beside the response, so that it is neither sent nor recorded, and gone together with it.
 */
const preparations = new WeakMap<GenerateContentResponse, readonly unknown[]>();

export function setToolCallPreparations(
  response: GenerateContentResponse,
  list: readonly unknown[],
): void {
  preparations.set(response, list);
}

export function getToolCallPreparations(response: GenerateContentResponse): readonly unknown[] {
  return preparations.get(response) ?? [];
}
