import type { ToolErrorType, ToolResult } from './toolTypes.ts';

/** The model and the user read the same. */
export function createResult(text: string): ToolResult {
  return { llmContent: text, returnDisplay: text };
}

export function createFailure(message: string, type?: ToolErrorType): ToolResult {
  return { ...createResult(message), error: { message, ...(type && { type }) } };
}
