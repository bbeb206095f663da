/** Requests and answers as logs and estimates read them. */

import { getGenAiUsageProvenance } from '../../telemetry/genAi/reporters.ts';
import { cutText } from '../../utils/text/formatters.ts';
import type { Content, Part } from '../content/contentTypes.ts';
import type {
  ContentsUnion,
  GenerateContentResponse,
  UsageMetadata,
} from '../contentGenerator/contentGenerator.ts';

export function toContent(content: ContentsUnion): Content {
  if (Array.isArray(content)) {
    const parts = content.flatMap(item =>
      typeof item === 'object' && 'parts' in item ? (item.parts ?? []) : [item],
    );
    return { role: 'user', parts: parts.filter(isPartUnion).map(toPart) };
  }
  if (typeof content === 'string') return { role: 'user', parts: [{ text: content }] };
  if ('parts' in content || 'role' in content) {
    return { ...content, parts: (content.parts ?? []).filter(Boolean).map(toPart) };
  }
  return { role: 'user', parts: [toPart(content)] };
}

/** Logs know no thought parts, so a thought is marked in its text. */
export function toPart(part: string | Part): Part {
  if (typeof part === 'string') return { text: part };
  const { thought, ...rest } = part;
  if (!thought) return part;
  if (rest.functionCall || rest.functionResponse || rest.inlineData || rest.fileData) return rest;
  const marker = `[Thought: ${thought}]`;
  return { ...rest, text: rest.text ? `${rest.text}\n${marker}` : marker };
}

/** What ends the wait for the first token. */
export function isUserVisiblePart(part: unknown): boolean {
  if (typeof part !== 'object' || part === null) return false;
  const { text, thought, functionCall, inlineData, executableCode }: Partial<Part> = part;
  return Boolean(text || functionCall || inlineData || executableCode) || thought === true;
}

/** Keeps the beginning of an answer, however long the answer gets. */
export class ResponseText {
  private readonly room: number;
  private collected = '';
  private hasText = false;
  private isTruncated = false;

  constructor(maxLength: number) {
    this.room = Math.max(0, maxLength - TRUNCATION_SUFFIX.length);
  }

  get text(): string | undefined {
    if (!this.hasText) return undefined;
    return this.isTruncated ? this.collected + TRUNCATION_SUFFIX : this.collected;
  }

  add(response: GenerateContentResponse): void {
    for (const { text, thought } of response.candidates?.[0]?.content?.parts ?? []) {
      if (this.isTruncated) return;
      if (!text || thought) continue;
      this.hasText = true;
      const room = this.room - this.collected.length;
      this.isTruncated = text.length > room;
      this.collected += this.isTruncated ? cutText(text, room) : text;
    }
  }
}

const TRUNCATION_SUFFIX = '... [truncated]';

export function orderedFinishReasons(response: GenerateContentResponse): string[] | undefined {
  const reasons = (response.candidates ?? [])
    .map(({ index, finishReason }, position) => ({ index: index ?? position, finishReason }))
    .sort((a, b) => a.index - b.index)
    .flatMap(({ finishReason }) => finishReason ?? []);
  return reasons.length > 0 ? reasons : undefined;
}

export interface UsageSpanMetadata {
  inputTokens?: number;
  outputTokens?: number;
  cachedInputTokens?: number;
  cachedInputTokensReported: boolean;
  cacheCreationInputTokens?: number;
}

export function usageSpanMetadata(usage?: UsageMetadata): UsageSpanMetadata {
  const provenance = getGenAiUsageProvenance(usage);
  return {
    inputTokens: usage?.promptTokenCount,
    outputTokens: usage?.candidatesTokenCount,
    cachedInputTokens: usage?.cachedContentTokenCount,
    cachedInputTokensReported:
      provenance?.cachedInputTokensReported ?? usage?.cachedContentTokenCount !== undefined,
    cacheCreationInputTokens: provenance?.cacheCreationInputTokens,
  };
}

function isPartUnion(item: unknown): item is string | Part {
  return typeof item === 'string' || (typeof item === 'object' && item !== null);
}
