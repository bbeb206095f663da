import type { Part } from '@tarn-code/core/engine/content/contentTypes';
import type { UsageMetadata } from '@tarn-code/core/engine/contentGenerator/contentGenerator';
import type { TextBlock, Usage } from './outputMessages.ts';

/** All texts of the parts in one block; no block when there is none. */
export function partsToContentBlock(parts: readonly Part[]): TextBlock[] {
  const text = parts.map(textOf).join('');
  return text ? [{ type: 'text', text }] : [];
}

function textOf(part: Part): string {
  if (typeof part.text === 'string') return part.text;
  if (!part.functionResponse) return JSON.stringify(part);
  const { output, content } = part.functionResponse.response ?? {};
  return asText(output ?? content);
}

/** What the model gets of a tool's answer, or of its failure. */
export function functionResponsePartsToString(parts: readonly Part[]): string {
  return parts
    .map(part => {
      if (!part.functionResponse) return JSON.stringify(part);
      const { output, error } = part.functionResponse.response ?? {};
      return asText(output ?? error);
    })
    .join('');
}

function asText(value: unknown): string {
  if (typeof value === 'string') return value;
  return value === undefined || value === null ? '' : (JSON.stringify(value) ?? '');
}

/** The failure that a tool reports inside of its answer. */
export function checkResponsePartsForError(parts: readonly Part[] | undefined): string | undefined {
  for (const { functionResponse } of parts ?? []) {
    const error: unknown = functionResponse?.response?.['error'];
    if (error) return typeof error === 'string' ? error : String(error);
  }
  return undefined;
}

/** What an app of a tool server says where it can't be shown. */
export function mcpAppFallbackText(display: unknown): string | undefined {
  if (typeof display !== 'object' || display === null) return undefined;
  if (!('type' in display) || display.type !== 'mcp_app' || !('fallbackText' in display)) {
    return undefined;
  }
  const { fallbackText } = display;
  return typeof fallbackText === 'string' && fallbackText.trim() ? fallbackText : undefined;
}

/** The counts that a provider has given; the two main ones are always there. */
export function createUsage(metadata?: UsageMetadata): Usage {
  const usage: Usage = { input_tokens: 0, output_tokens: 0 };
  for (const [name, count] of [
    ['input_tokens', metadata?.promptTokenCount],
    ['output_tokens', metadata?.candidatesTokenCount],
    ['cache_read_input_tokens', metadata?.cachedContentTokenCount],
    ['total_tokens', metadata?.totalTokenCount],
  ] as const) {
    if (typeof count === 'number') usage[name] = count;
  }
  return usage;
}
