/*
 * Turns the token figures of an Anthropic answer into the shared usage metadata in two steps: the
 * raw fields are first read into plain numbers, with a note of whether each cache figure was
 * really reported, and the metadata is then built from those. The notes are needed because a
 * missing figure becomes 0 and would otherwise look like a reported 0.
 */
import { setGenAiUsageProvenance } from '../../telemetry/genAi/reporters.ts';
import type { UsageMetadata } from '../contentGenerator/contentGenerator.ts';
import type { AnthropicUsage } from './anthropicTypes.ts';

export interface AnthropicUsageParts {
  inputTokens: number;
  cacheReadTokens: number;
  cacheCreationTokens: number;
  outputTokens?: number;
  cacheReadTokensReported: boolean;
  cacheCreationTokensReported: boolean;
}

export function readAnthropicUsage(usage: AnthropicUsage): AnthropicUsageParts {
  const { cache_read_input_tokens: read, cache_creation_input_tokens: creation } = usage;
  return {
    inputTokens: usage.input_tokens ?? 0,
    cacheReadTokens: read ?? 0,
    cacheCreationTokens: creation ?? 0,
    ...(typeof usage.output_tokens === 'number' && { outputTokens: usage.output_tokens }),
    cacheReadTokensReported: typeof read === 'number',
    cacheCreationTokensReported: typeof creation === 'number',
  };
}

export function buildAnthropicUsageMetadata(parts: AnthropicUsageParts): UsageMetadata {
  const { inputTokens, cacheReadTokens, cacheCreationTokens, outputTokens } = parts;
  // With 1000 input tokens, 800 read from the cache and no creation figure, the prompt is 1000;
  // had a creation figure of 0 been reported, it would be 1800.
  const prompt = countsCachedAsInput(parts)
    ? inputTokens
    : inputTokens + cacheReadTokens + cacheCreationTokens;
  // Without an output count, both it and the total are left out rather than given as 0.
  const usage: UsageMetadata = {
    promptTokenCount: prompt,
    cachedContentTokenCount: cacheReadTokens,
    ...(outputTokens !== undefined && {
      candidatesTokenCount: outputTokens,
      totalTokenCount: prompt + outputTokens,
    }),
  };
  setGenAiUsageProvenance(usage, {
    cachedInputTokensReported: parts.cacheReadTokensReported,
    ...(parts.cacheCreationTokensReported && { cacheCreationInputTokens: cacheCreationTokens }),
  });
  return usage;
}

/** Some endpoints took their counting from OpenAI: cached tokens are part of the input there. */
function countsCachedAsInput(parts: AnthropicUsageParts): boolean {
  return (
    !parts.cacheCreationTokensReported &&
    parts.cacheCreationTokens === 0 &&
    parts.cacheReadTokens > 0 &&
    parts.inputTokens >= parts.cacheReadTokens
  );
}
